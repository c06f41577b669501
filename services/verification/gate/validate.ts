// Holds what a call needs against the workspace, and says with evidence what is missing.

import type { Fields } from '#bridge';
import type { PatchOperation } from '#services/tools';
import { beliefEvidence, buildLocationBelief } from '../world-model/beliefs';
import { checkFreshness, getFileObservation } from '../world-model/observations';
import { entryExists, resolveFrom, shellDirectory, type TaskWorkspace } from '../world-model/paths';
import { type AnalysisRequirement, analyzeToolCall, type ToolCallAnalysis } from './analysis';
import { dryRunUpdate, readWorkspaceText } from './dry-run';
import { isBlocking, type WorldModelVerdict, type WorldModelViolation } from './verdict';

const PATCH_GRAMMAR_REMINDER =
  'apply_patch takes one "patch" string: "*** Begin Patch" … "*** End Patch" with "*** Add File: <path>" (+ lines), "*** Update File: <path>" (@@ hunks of " "/"-"/"+" lines), or "*** Delete File: <path>" directives.';

/** By absolute path, the text that a file will have after the steps so far. Null for a file that they delete. */
export type Overlay = Map<string, string | null>;

/**
 * What the workspace check adds to a requirement. The requirement itself supplies kind, path and
 * severity when the two are merged into a violation.
 */
type Finding = Pick<WorldModelViolation, 'evidence' | 'fix' | 'repairable' | 'hunkIndex'>;

/**
 * The resolved `file` is what gets looked up on disk and is also the key into the overlay, while
 * `path` stays as the call wrote it and appears in messages. `op` is set only where the
 * requirement points at a patch operation.
 */
interface Subject extends AnalysisRequirement {
  file: string;
  op?: PatchOperation;
}

/** Every operation of a patch that passes is entered in `overlay`, where later operations and later calls find it. */
function validateAnalysis(
  analysis: ToolCallAnalysis,
  task: TaskWorkspace,
  overlay: Overlay = new Map(),
): WorldModelVerdict {
  const { requirements, patchOps, malformed, tool, cwd } = analysis;
  // Without a readable patch there are no operations to test, so this one blocking violation is
  // the whole verdict.
  if (malformed !== undefined) {
    const finding = { evidence: malformed, repairable: false, fix: PATCH_GRAMMAR_REMINDER };
    return { applicable: false, violations: [{ kind: 'malformed-patch', severity: 'blocking', ...finding }] };
  }
  // A shell command names its paths from its own working directory, the other tools from the
  // workspace root.
  const directory = tool === 'shell_command' ? shellDirectory(task, cwd) : task.workspaceRoot;
  // The order of the requirements matters, because examine reads the overlay entries that earlier
  // ones left behind.
  const violations = requirements.flatMap((requirement): WorldModelViolation[] => {
    const { kind, path, opIndex = -1 } = requirement;
    const file = directory && resolveFrom(task.workspaceRoot, directory, path);
    // Several requirements can share one bad path. Only the 'within-workspace' one reports it, and
    // the others are passed over because there is no file to examine.
    if (!file) return kind === 'within-workspace' ? [{ ...requirement, ...outsideFinding(path) }] : [];
    const finding = examine({ ...requirement, file, op: patchOps?.[opIndex] }, task, overlay);
    return finding ? [{ ...requirement, ...finding }] : [];
  });
  // Advisory violations are still returned, but they leave the call applicable.
  return { applicable: !violations.some(isBlocking), violations };
}

/**
 * Analyses a call and tests it. A call for which the analysis yields nothing is applicable without
 * further checks. Without an `overlay` each validation starts from the disk alone, as
 * repairToolCall needs for its repeated rounds; rollforwardCalls passes one map through the whole
 * batch, so a file added by call 1 exists for call 2.
 */
export function validateArgs(
  toolName: string,
  args: Fields,
  task: TaskWorkspace,
  overlay?: Overlay,
): WorldModelVerdict {
  const analysis = analyzeToolCall(toolName, args);
  return analysis ? validateAnalysis(analysis, task, overlay) : { applicable: true, violations: [] };
}

/**
 * Tests one requirement and, when it holds, enters the effect of its operation in the overlay. A
 * failed test returns before the entry is made, so the overlay holds only operations that would
 * succeed.
 */
function examine(subject: Subject, task: TaskWorkspace, overlay: Overlay): Finding | undefined {
  const { kind, file, op } = subject;
  // `has` comes before `get` because null means deleted, while a missing key means untouched and
  // sends the question to the disk.
  const exists = () => (overlay.has(file) ? overlay.get(file) !== null : entryExists(file));
  if (kind === 'exists') {
    if (!exists()) return missingFinding(subject, task);
    // After this entry an Add of the same path passes and an Update of it finds no file.
    if (op?.kind === 'delete') overlay.set(file, null);
  } else if (kind === 'absent' && op?.kind === 'add') {
    if (exists()) return presentFinding(subject, task);
    // Every added line ends with a line break: the lines "a" and "b" become "a\nb\n", and no lines
    // give an empty file.
    overlay.set(file, op.lines.map((line) => `${line}\n`).join(''));
  } else if (kind === 'anchors' && op?.kind === 'update') {
    const text = overlay.has(file) ? overlay.get(file) : readWorkspaceText(task.workspaceRoot, file);
    // A file deleted by an earlier step has null here and so no text to hold the hunks against.
    // Reporting a missing file is left to the 'exists' branch.
    if (typeof text !== 'string') return undefined;
    const run = dryRunUpdate(op, text);
    if (!run.ok) return mismatchFinding(subject, task, run);
    // A second update of the same file is tested against this content and not against the disk.
    overlay.set(file, run.content);
  }
  return undefined;
}

/**
 * Only the form of the path decides `repairable`: a backslash anywhere, a leading slash or a drive
 * letter. So "../a" is not repairable, while "..\a" is; deriveNormalizeEdit turns the latter into
 * "../a", and the next validation finds nothing more to mend.
 */
function outsideFinding(path: string): Finding {
  return {
    evidence:
      'The path escapes the workspace root, contains "..", or is empty. All paths must stay inside the workspace.',
    fix: 'Use a workspace-relative path with forward slashes.',
    repairable: /\\|^\/|^[a-z]:/i.test(path),
  };
}

function missingFinding({ path, file, severity }: Subject, task: TaskWorkspace): Finding {
  // A command with an advisory requirement has no blocking one and will run, so candidates are not worth a walk.
  const candidates = severity === 'blocking' ? beliefEvidence(buildLocationBelief(task, path)) : '';
  // Collapsing the white space closes the gap that empty `candidates` leave in the sentence.
  // `repairable` only permits an attempt: deriveRelocateEdit still gives up when the name is not
  // unique in the workspace.
  return {
    evidence: `No file at "${path}". ${candidates} ${observationEvidence(task, file)}`.replace(/\s+/g, ' '),
    fix: candidates
      ? 'Use one of the candidate paths, or search before retrying.'
      : 'List the directory or search for the file before retrying.',
    repairable: true,
  };
}

/**
 * Not repairable, because getting past it takes a choice between changing the existing file and
 * picking another path.
 */
function presentFinding({ path, file }: Subject, task: TaskWorkspace): Finding {
  return {
    evidence: `"${path}" already exists — Add File refuses to overwrite. ${observationEvidence(task, file)}`,
    fix: 'Use "*** Update File:" with hunks to change it, or pick a different path.',
    repairable: false,
  };
}

function mismatchFinding(
  { file }: Subject,
  task: TaskWorkspace,
  run: { hunkIndex: number; evidence: string },
): Finding {
  // The index stays counted from 0 in the finding, where deriveReanchorEdit uses it to pick the
  // hunk, and is raised by one only in the text.
  const { hunkIndex, evidence } = run;
  return {
    evidence: `Hunk ${hunkIndex + 1} does not match the current file. ${evidence}\n${observationEvidence(task, file)}`,
    fix: 'Rewrite the hunk context to match the current bytes quoted above.',
    repairable: true,
    hunkIndex,
  };
}

/**
 * Adds what this conversation knows of the file. Freshness is asked only once an observation
 * exists, as there is nothing to compare with before that.
 */
function observationEvidence({ conversationId }: TaskWorkspace, file: string): string {
  const seen = getFileObservation(conversationId, file);
  if (!seen) return 'This conversation has not observed the file.';
  return checkFreshness(conversationId, file) === 'stale'
    ? 'The file changed after this conversation last observed it — re-read before editing.'
    : `Last observed this conversation via ${seen.via}.`;
}
