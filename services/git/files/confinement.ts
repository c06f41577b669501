import { isAbsolute } from 'node:path';
import { desktop } from '#platform';
import { confineToWorkspace } from '#services/exec';

export const OUTSIDE_WORKSPACE_ERROR =
  'Path is outside the active workspace. File access is confined to the project root.';

/** Where the path really leads. Throws when that is outside the workspace, which is the active one by default. */
export function requireInWorkspace(path: string, workspace?: string): string {
  const confined = confineToWorkspace(path, workspace);
  if (!confined) throw new Error(OUTSIDE_WORKSPACE_ERROR);
  return confined;
}

/** The same for a file to attach. In the address mode a dropped file arrives as a copy in the upload folder. */
export function requireAttachable(path: string, workspace: string): string {
  const upload = isAbsolute(path) && confineToWorkspace(path, desktop().app.path('uploads'));
  return upload || requireInWorkspace(path, workspace);
}
