export function slugify(name: string): string {
  return (
    name
      .toLowerCase()
      .match(/[a-z0-9]+/g)
      ?.join('-') ?? 'project'
  );
}

/** The last folder of the path, with the separators of any system. A root names itself. */
export function deriveProjectName(path: string): string {
  return path.split(/[\\/]/).findLast(Boolean) ?? (path || 'Project');
}
