// The `cwd` argument that both tools take.

import { resolveCwdWithinWorkspace } from '#services/exec';

export const CWD_PROPERTY = {
  type: 'string',
  description:
    'Optional working directory. Absolute paths must resolve inside the workspace root; relative paths resolve against it. Defaults to the workspace root.',
};

export function requireDirectory(toolName: string, workspaceRoot: string, cwd?: string): string {
  const directory = resolveCwdWithinWorkspace(workspaceRoot, cwd);
  // The resolver answers null for a folder outside the workspace. Throwing here means that a tool
  // never goes on with such a folder, and the message names the tool concerned.
  if (directory === null) throw new Error(`${toolName}: cwd "${cwd}" resolves outside the workspace root.`);
  return directory;
}
