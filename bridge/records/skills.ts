export interface SkillRecord {
  /** The name of its file or folder; for a plugin's skill with "<plugin id>:" in front. */
  id: string;
  name: string;
  description: string;
  content: string;
  filePath: string;
  /** Always false: the interface chooses the active skills for each message. */
  enabled: boolean;
  allowedTools?: string[];
  model?: string;
  autoInvoke?: boolean;
  /** The names of the other files in the folder of a skill.md. */
  supportingFiles?: string[];
  pluginId?: string;
  /** The user's copy of a skill that ships with the program. */
  bundled?: true;
}

export interface SkillInput
  extends Pick<SkillRecord, 'name' | 'description' | 'content' | 'allowedTools' | 'model' | 'autoInvoke'> {
  /** Only at creation: the skill gets a folder of its own, and in it a reference.md. */
  directoryMode?: boolean;
  scaffoldReference?: boolean;
}
