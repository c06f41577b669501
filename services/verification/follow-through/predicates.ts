/*
 * Decides whether a file predicate holds and puts predicates of both kinds into words. File
 * predicates are answered from the disk at once, while commands run elsewhere and share the result
 * type. A refused path or a failed read comes back as an unmet result with its reason in the
 * detail.
 */
import { existsSync, readFileSync, statSync } from 'node:fs';
import { cutText, errorMessage } from '#services/base';
import { confineToWorkspace } from '#services/exec';
import { resolvePathWithinWorkspace } from '#services/tools';

export type FilePredicate =
  | { kind: 'file-exists'; path: string }
  | { kind: 'file-absent'; path: string }
  | { kind: 'file-contains' | 'file-not-contains'; path: string; needle: string };

export type GoalPredicate = FilePredicate | { kind: 'command-succeeds'; command: string };

export interface PredicateResult {
  predicate: GoalPredicate;
  /**
   * False has two meanings: failed, or not checked when the next flag is set. hasFailed tells them
   * apart.
   */
  met: boolean;
  /** Its command did not run, so it has not failed either. */
  unchecked?: boolean;
  detail: string;
}

export function hasFailed({ met, unchecked }: PredicateResult): boolean {
  return !met && !unchecked;
}

export function evaluateFilePredicate(predicate: FilePredicate, workspaceRoot: string): PredicateResult {
  const result = (met: boolean, detail: string) => ({ predicate, met, detail });
  // Unmet for all kinds, file-absent included: a path outside the workspace proves nothing about a
  // goal.
  const outside = result(false, `path "${predicate.path}" is outside the workspace`);
  const file = resolvePathWithinWorkspace(workspaceRoot, predicate.path);
  if (!file) return outside;
  // existsSync follows links, so a link whose target is gone counts as missing.
  const exists = existsSync(file);
  if (predicate.kind === 'file-exists') return result(exists, exists ? 'file exists' : 'file missing');
  if (predicate.kind === 'file-absent') return result(!exists, exists ? 'file still present' : 'file absent');

  const wantsNeedle = predicate.kind === 'file-contains';
  // A missing file does not contain the needle, so file-not-contains is met and file-contains is
  // not.
  if (!exists) return result(!wantsNeedle, 'file missing');
  // The answer goes to the model, which must learn nothing of a file that a link leads out to.
  if (!confineToWorkspace(file, workspaceRoot)) return outside;
  try {
    // A directory fails both needle kinds, since it has no text to search.
    if (!statSync(file).isFile()) return result(false, 'not a regular file');
    // The match is exact in case, spaces and line ends: a needle with "\n" between two lines is
    // not found in a file that uses "\r\n".
    const found = readFileSync(file, 'utf8').includes(predicate.needle);
    if (wantsNeedle) return result(found, found ? 'needle found' : 'needle not found');
    return result(!found, found ? 'needle still present' : 'needle gone');
  } catch (error) {
    // Also unmet for file-not-contains, because a file that cannot be read does not show that the
    // needle is gone.
    return result(false, `unreadable: ${errorMessage(error)}`);
  }
}

export function describePredicate(predicate: GoalPredicate): string {
  // The needle is left out, so two needle checks of the same kind on one file read alike.
  return `${predicate.kind} ${predicate.kind === 'command-succeeds' ? predicate.command : predicate.path}`;
}

/** The description of a goal, for the user. */
export function predicateSummary(predicates: GoalPredicate[]): string {
  const phrases = predicates.map((predicate) => {
    if (predicate.kind === 'command-succeeds') return `\`${cutText(predicate.command, 60)}\` succeeds`;
    if (predicate.kind === 'file-exists') return `${predicate.path} exists`;
    if (predicate.kind === 'file-absent') return `${predicate.path} absent`;
    const verb = predicate.kind === 'file-contains' ? 'contains' : 'lacks';
    return `${predicate.path} ${verb} "${cutText(predicate.needle, 40)}"`;
  });
  return `Checks: ${phrases.join('; ')}`;
}
