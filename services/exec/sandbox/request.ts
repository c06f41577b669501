import type { SandboxTier } from '../shell-result';

/** `allowDomains` is recorded but not enforced: no sandbox tool filters by domain. */
export type NetworkPolicy = 'open' | 'deny' | { allowDomains: string[] };

/** Something that stands at `path` inside the Linux sandbox. */
export type Mount =
  /** The host's file or folder. */
  | { kind: 'read-only'; path: string }
  /** An empty writable folder, thrown away with the command. */
  | { kind: 'scratch'; path: string }
  /** Covers a file of a read-only folder. */
  | { kind: 'hidden'; path: string }
  | { kind: 'link'; path: string; target: string };

export interface SandboxRequest {
  spawnCmd: string;
  spawnArgs: string[];
  cwd: string;
  opts: {
    workspaceRoot: string;
    fsWritePaths?: string[];
    networkPolicy?: NetworkPolicy;
    /** macOS: further lines of the profile. */
    extraRules?: string[];
    /** Linux: made before the writable folders are bound, so that none of them is covered. */
    mounts?: Mount[];
    /** Linux: without it the sandbox's own root takes any write, and throws it away. */
    readOnlyRoot?: boolean;
    /** Linux: a command started by root keeps only its rights over files. */
    dropRootPowers?: boolean;
  };
  platform?: string;
}

export interface SandboxProfile {
  cmd: string;
  args: string[];
  sandboxTier: SandboxTier;
  /** Why the command runs as it does. */
  note?: string;
}

/** Gives the path of a sandbox tool, or null when it is missing. */
export type Locator = (name: string) => string | null;
