/** The content of a plugin's plugin.json. */
export interface PluginManifest {
  id: string;
  name: string;
  description: string;
  version: string;
  author?: string;
  homepage?: string;
  category?: string;
  /** Holds until the user switches the plugin on or off. */
  enabled?: boolean;
}

export interface LoadedPlugin {
  manifest: PluginManifest;
  enabled: boolean;
  rootPath: string;
  surfaceCounts: { skills: number; slashCommands: number; connectors: number };
}

/** A skill bundle on the user's disk, which can be imported as a plugin. */
export interface CcPluginBundle {
  sourcePath: string;
  pluginName: string;
  version: string;
  description: string;
  skills: CcBundleSkill[];
}

export interface CcBundleSkill {
  /** The name of its folder. */
  slug: string;
  name: string;
  description: string;
  enabled: boolean;
  supportingFileCount: number;
}

export interface CcImportResult {
  pluginId: string;
  installPath: string;
  /** Both hold slugs. */
  skillsImported: string[];
  skipped: string[];
}

export interface CcEjectResult {
  userSkillSlug: string;
  userSkillPath: string;
}
