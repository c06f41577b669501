// One file reaches the panel under many spellings: from the tree, from the palettes and from links in answers.

/** The separator is the one that the root uses. */
export function joinWorkspacePath(root: string, relativePath: string): string {
  return `${root}${root.includes('\\') ? '\\' : '/'}${relativePath}`;
}

export function isAbsolutePath(path: string): boolean {
  return /^([a-z]:)?[/\\]/i.test(path);
}

/** The same text for all spellings of a path. It is for comparing, not for opening. */
export function comparablePath(path: string): string {
  const segments: string[] = [];
  for (const segment of path.split(/[/\\]+/)) {
    if (segment === '..' && segments.length > 1) segments.pop();
    else if (segment !== '.') segments.push(segment);
  }
  return segments.join('/');
}

export function fileNameOf(path: string): string {
  return path.split(/[/\\]/).at(-1) || path;
}
