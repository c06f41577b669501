/*
 * Gathers what a model needs to know about a workspace into one JSON text of limited size. The
 * handler resolves the folder, reads its manifest and git status, and infers the verification
 * commands. The dirty flag and those commands then feed the proof context, so they have to be
 * known first. The finished report goes through a fitting step that shortens it when it is over
 * the cap.
 */
import { GLOBAL_KEY } from '#bridge';
import { cutText, nativeTool, type ToolCallContext } from '#services/base';
import { objectSchema } from '#services/tools';
import { CWD_PROPERTY, requireDirectory } from './directory';
import { type GitStatusSummary, summarizeGitStatus } from './git-state';
import { detectFrameworks, findInstructionFiles, inferVerificationCommands, readPackageManifest } from './project';
import { buildProofContext } from './proof-context';

const DEFAULT_CAP = 8192;
const MAX_CAP = 32_768;
const FILES_WHEN_TIGHT = 5;
const TRUNCATION_MARK = '\n[… truncated …]';
/**
 * Room kept free for the mark when the text is cut. The mark has 16 characters, so a cut text ends
 * a little below the cap.
 */
const TRUNCATION_MARK_ROOM = 32;

interface WorkspaceContextArgs {
  cwd?: string;
  cap_bytes?: number;
}

export const workspaceContextTool = nativeTool<WorkspaceContextArgs>(
  {
    name: 'workspace_context',
    title: 'Workspace context',
    description:
      'Workspace preflight. Returns a JSON summary of the active workspace: cwd, git branch + ahead/behind + a capped list of changed files, package.json name/version/scripts (when present), detected frameworks, key instruction files (AGENTS.md, CLAUDE.md, README.md, CONTRIBUTING.md), likely verification commands inferred from scripts and root tsconfigs, and current proof state: proof policy, active contract, recent receipts, failed receipts, stale-green warnings, and recommended verification commands. Prefer calling this once at the start of a coding task instead of running separate reads. Output is read-only, size-capped (default 8 KB, max 32 KB via cap_bytes).',
    inputSchema: objectSchema({
      cwd: CWD_PROPERTY,
      cap_bytes: {
        type: 'number',
        description: `Optional output size cap in bytes. Default ${DEFAULT_CAP}, max ${MAX_CAP}.`,
      },
    }),
    risks: ['read'],
    requiresApproval: false,
    parallelizable: true,
  },
  executeWorkspaceContext,
);

async function executeWorkspaceContext(args: WorkspaceContextArgs, context: ToolCallContext): Promise<string> {
  const cwd = requireDirectory('workspace_context', context.workspacePath || process.cwd(), args.cwd);
  // Read once and shared by the package summary, the framework detection and the inferred
  // commands.
  const manifest = readPackageManifest(cwd);
  const git = await summarizeGitStatus(cwd);
  const verificationCommands = inferVerificationCommands(cwd, manifest);
  const workspace = { cwd, isDirty: git.isDirty, verificationCommands };
  const report = {
    cwd,
    git,
    package: manifest ? { name: manifest.name, version: manifest.version, scripts: manifest.scripts } : null,
    frameworks: detectFrameworks(manifest),
    instructionFiles: findInstructionFiles(cwd),
    verificationCommands,
    proof: await buildProofContext(workspace, context.conversationId || GLOBAL_KEY, context.signal),
    notes: [],
  };
  // A missing, zero or negative cap means the default, and a larger one is lowered to the maximum:
  // 50000 becomes 32768.
  return fitted(report, args.cap_bytes && args.cap_bytes > 0 ? Math.min(args.cap_bytes, MAX_CAP) : DEFAULT_CAP);
}

/** The changed files give way first. If that is not enough, the text is cut and is JSON no longer. */
function fitted(report: { git: GitStatusSummary; notes: string[] }, cap: number): string {
  const { git } = report;
  let text = JSON.stringify(report, null, 2);
  // A list of five files or fewer is left alone, since slicing it would save nothing. With 25
  // changes of which 20 are listed, five remain and the note still gives the total of 25.
  if (text.length > cap && git.changedFiles.length > FILES_WHEN_TIGHT) {
    // Copies are shortened here, and the report passed in stays as it was.
    const shorter = { ...git, changedFiles: git.changedFiles.slice(0, FILES_WHEN_TIGHT), truncated: true };
    const note = `changedFiles truncated to first ${FILES_WHEN_TIGHT} (workspace has ${git.totalChanged} changed)`;
    text = JSON.stringify({ ...report, git: shorter, notes: [note] }, null, 2);
  }
  if (text.length <= cap) return text;
  // A cap of 100.5 keeps 68 characters before the mark. Below 32 the subtraction would go
  // negative, so it stops at zero and only the mark is left.
  return cutText(text, Math.max(0, Math.floor(cap) - TRUNCATION_MARK_ROOM)) + TRUNCATION_MARK;
}
