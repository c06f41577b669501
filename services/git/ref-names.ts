export const BRANCH_NAME_RE = /^[A-Za-z0-9._/-]+$/;
const MAX_NAME_LENGTH = 200;

/** Whether a name from outside may reach a git command line. Git itself may still refuse it. */
export function isValidRefName(name: unknown): name is string {
  if (typeof name !== 'string' || name.length > MAX_NAME_LENGTH) return false;
  return BRANCH_NAME_RE.test(name) && !name.startsWith('-') && !name.includes('..');
}
