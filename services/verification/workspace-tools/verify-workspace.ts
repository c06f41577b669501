/*
 * Runs the verification commands inferred for a folder and leaves a proof receipt for each
 * outcome. The handler infers and selects commands, gathers the contract and git state that the
 * receipts share, records the skipped commands, and then runs the selected ones in turn. Each run
 * passes through the shell, the metrics parser and the receipt store before its entry joins the
 * JSON report. The shared receipt fields must be complete before the first command starts, since
 * both the skipped and the executed commands are recorded with them.
 */
import { resolve } from 'node:path';
import { cutText, nativeTool, type ToolAnswer, type ToolCallContext } from '#services/base';
import { executeShellCommand, hasSucceeded, SHELL_DEFAULT_TIMEOUT_MS, SHELL_MAX_TIMEOUT_MS } from '#services/exec';
import { objectSchema } from '#services/tools';
import { getActiveChangeContract } from '../proof/contract-store';
import { createProofReceipt, type ProofReceiptInput } from '../proof/receipts';
import {
  DEFAULT_MAX_COMMANDS,
  launchableForm,
  MAX_COMMANDS,
  type SelectionArgs,
  selectVerificationCommands,
} from './commands';
import { CWD_PROPERTY, requireDirectory } from './directory';
import { getGitProofState } from './git-state';
import { commandKind, parseVerificationMetrics } from './metrics';
import { inferVerificationCommands, readPackageManifest } from './project';

/**
 * Counted in characters and applied to stdout and stderr separately.
 */
const PREVIEW_CAP = 8000;
/** Where TypeScript is not installed, `npx tsc` would download and run an unrelated package of that name. */
const NO_DOWNLOADS = { npm_config_yes: 'false' };

interface VerifyWorkspaceArgs extends SelectionArgs {
  cwd?: string;
  timeout_ms?: number;
}

/** What all receipts of one call have in common. */
type ReceiptBase = Omit<ProofReceiptInput, 'kind' | 'status' | 'command' | 'startedAt' | 'finishedAt'>;

export const verifyWorkspaceTool = nativeTool<VerifyWorkspaceArgs>(
  {
    name: 'verify_workspace',
    title: 'Verify workspace',
    description:
      'Run the workspace verification checks inferred from package scripts and tsconfig files. Defaults to non-mutating checks such as test, typecheck, lint, check, and verify; format scripts are skipped unless include_format=true. Use after code edits before final response. Persists proof receipts for passed, failed, and skipped commands. Returns a JSON report with per-command status, proof receipt ids, parsed metrics, output previews, and total duration.',
    inputSchema: objectSchema({
      cwd: CWD_PROPERTY,
      commands: {
        type: 'array',
        items: { type: 'string' },
        description:
          'Optional subset of inferred verification commands to run. Each command must exactly match one of workspace_context.verificationCommands.',
      },
      timeout_ms: {
        type: 'number',
        description: `Optional per-command timeout in milliseconds. Default ${SHELL_DEFAULT_TIMEOUT_MS}, ceiling ${SHELL_MAX_TIMEOUT_MS}.`,
      },
      max_commands: {
        type: 'number',
        description: `Maximum number of selected commands to run. Default ${DEFAULT_MAX_COMMANDS}, ceiling ${MAX_COMMANDS}.`,
      },
      include_format: {
        type: 'boolean',
        description:
          'When true, include inferred format scripts. Defaults to false because format commands can rewrite files.',
      },
    }),
    // A package script can do anything that a shell command can.
    risks: ['write', 'network'],
    requiresApproval: true,
  },
  executeVerifyWorkspace,
);

/**
 * Directory check and command selection come before any receipt is written, so a call refused
 * there leaves no trace in the proof history. A failing check does not throw: it is reported in
 * the results and turns the answer's status into an error.
 */
async function executeVerifyWorkspace(args: VerifyWorkspaceArgs, context: ToolCallContext): Promise<ToolAnswer> {
  const startedAt = Date.now();
  const { conversationId, correlationId, callId: toolCallId, signal } = context;
  const workspacePath = resolve(context.workspacePath ?? '');
  const cwd = requireDirectory('verify_workspace', workspacePath, args.cwd);
  const inferredCommands = inferVerificationCommands(cwd, readPackageManifest(cwd));
  const { commands, skippedCommands, notes } = selectVerificationCommands(inferredCommands, args);
  if (inferredCommands.length === 0) notes.push('No verification commands were inferred for this workspace.');

  // The contract is looked up once, so all receipts of the call carry the same contract id, or
  // none when there is no conversation or active contract.
  const contractId = conversationId ? getActiveChangeContract(conversationId)?.id : undefined;
  const links = { conversationId, correlationId, contractId, toolCallId };
  // The git state is read once, before any command runs. If a script rewrites files, the receipts
  // of this call still describe the state from before it.
  const base: ReceiptBase = {
    ...links,
    workspacePath,
    cwd,
    ...(await getGitProofState(cwd, signal)),
    createdBy: 'agent',
  };
  // Skipped commands are recorded before the first run, so their receipts exist even if the turn
  // is stopped during a check. They all share the start time of the call.
  const skippedIds = skippedCommands.map((command) => skip(command, base, startedAt));
  if (skippedIds.length > 0) notes.push(`skipped proof receipts: ${skippedIds.join(', ')}`);

  // The shell has the same default and ceiling, but would take a negative limit for none left.
  const timeoutMs = (args.timeout_ms ?? 0) < 0 ? undefined : args.timeout_ms;
  // The commands run one after another, and a failed check does not keep the later ones from
  // running. A stop does: the error thrown in the run leaves the loop and no report is answered,
  // though receipts already written remain.
  const results = [];
  for (const command of commands) results.push(await run(command, base, timeoutMs, signal));

  // With no results this is false, so an empty run reports "skipped" and the tool still answers
  // "done". One failure among three results makes the report "failed" and the answer an error.
  const failed = results.some(({ ok }) => !ok);
  const report = {
    status: results.length === 0 ? 'skipped' : failed ? 'failed' : 'passed',
    cwd,
    inferredCommands,
    skippedCommands,
    commandsRun: commands,
    results,
    totalDurationMs: Date.now() - startedAt,
    notes,
  };
  return { result: JSON.stringify(report, null, 2), status: failed ? 'error' : 'done' };
}

/** Answers the id of the receipt. */
function skip(command: string, base: ReceiptBase, startedAt: number): string {
  const kind = commandKind(command);
  const parsedMetrics = { commandKind: kind, skipped: true };
  const times = { startedAt, finishedAt: Date.now() };
  return createProofReceipt({ ...base, ...times, kind, status: 'skipped', command, parsedMetrics }).id;
}

/**
 * Runs one command and records it. The receipt gets stdout and stderr as the shell returned them,
 * while the answer gets only previews.
 */
async function run(command: string, base: ReceiptBase, timeoutMs?: number, signal?: AbortSignal) {
  const startedAt = Date.now();
  // Only the shell sees the launchable form. The receipt, the metrics and the report keep the
  // command as inferred, so receipts of the same check can be matched by its text.
  const shellArgs = { command: launchableForm(command), cwd: base.cwd, timeout_ms: timeoutMs, env: NO_DOWNLOADS };
  const shell = await executeShellCommand(shellArgs, base.workspacePath, undefined, signal);
  // The shell starts nothing once the turn is stopped, and what never started gets no receipt.
  if (!shell.sandboxTier) signal?.throwIfAborted();

  const { cwd, exitCode, durationMs, timedOut, error, stdout, stderr } = shell;
  const ok = hasSucceeded(shell);
  const parsedMetrics = parseVerificationMetrics(command, shell);
  // The finish time is the start plus the shell's own duration, which leaves out the time spent
  // parsing metrics. A null exit code is stored as undefined, but the report keeps the null.
  const receipt = createProofReceipt({
    ...base,
    ...{ command, cwd, startedAt, durationMs, timedOut, stdout, stderr, parsedMetrics },
    kind: parsedMetrics.commandKind,
    status: ok ? 'passed' : 'failed',
    finishedAt: startedAt + durationMs,
    exitCode: exitCode ?? undefined,
  });
  // A stream counts as truncated if either the shell or the preview shortened it, so a short
  // preview of output that the shell had already cut is still marked.
  return {
    ...{ command, cwd, receiptId: receipt.id, exitCode, durationMs, timedOut, ok, error },
    stdoutPreview: preview(stdout),
    stderrPreview: preview(stderr),
    stdoutTruncated: shell.stdoutTruncated || stdout.length > PREVIEW_CAP,
    stderrTruncated: shell.stderrTruncated || stderr.length > PREVIEW_CAP,
    parsedMetrics,
  };
}

function preview(stream: string): string {
  return stream.length > PREVIEW_CAP ? `${cutText(stream, PREVIEW_CAP)}\n... (truncated)` : stream;
}
