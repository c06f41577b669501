/*
 * Supplies the display name of a project and checks the name of a new one, collecting the errors
 * instead of stopping at the first.
 */
import type { Project } from '#bridge';

export const MAX_PROJECT_NAME_LENGTH = 128;

export function projectName(project: Pick<Project, 'name'>): string {
  return project.name || 'Untitled project';
}

function normalizeProjectName(name: string): string {
  // Turns "  My \t App " into "My App".
  return name.replace(/\s+/g, ' ').trim();
}

export function validateCreateProjectInput(
  input: { name: string },
  projects: Pick<Project, 'name'>[],
): { valid: boolean; errors: string[] } {
  const name = normalizeProjectName(input.name);
  // An empty name skips the search, so it is reported as empty and not also as a duplicate. Case
  // is ignored.
  const namesake = name && projects.find((project) => project.name.toLowerCase() === name.toLowerCase());
  const errors: string[] = [];
  if (!name) errors.push('Project name cannot be empty.');
  if (name.length > MAX_PROJECT_NAME_LENGTH) {
    errors.push(`Project name must be ${MAX_PROJECT_NAME_LENGTH} characters or fewer.`);
  }
  if (namesake) errors.push(`A project named "${namesake.name}" already exists.`);
  return { valid: errors.length === 0, errors };
}
