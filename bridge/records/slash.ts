export interface SlashCommand {
  /** In lower case; for a plugin's command with "<plugin id>:" in front. */
  name: string;
  description: string;
  /** The names of its positional arguments. */
  args: string[];
  /** It is not listed, and still runs when it is named. */
  hidden: boolean;
  body: string;
  filePath: string;
  source: 'user' | 'plugin';
  pluginId?: string;
}

export interface SlashResolution {
  name: string;
  description: string;
  /** The body with the arguments filled in. */
  prompt: string;
}
