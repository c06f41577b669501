/*
 * Starts several roles at once and answers with one JSON envelope. The arguments are checked, an
 * identity is opened, the roles start, and the call waits for their combined promise or until the
 * turn is steered. Recording and charging are part of that combined promise, so they happen once,
 * whether or not the call is still waiting. Failures in governance or in that bookkeeping are
 * logged and do not fail the run.
 */
import type { Fields } from '#bridge';
import { nativeTool, type ToolAnswer, type ToolCallContext } from '#services/base';
import { toolRegistry } from '#services/tools';
import { turnRuntimeRegistry } from '#services/turns';
import { announceWhenSettled, isTaskGone } from '../events/notices';
import { governFork, settleRunSpend } from '../identities/governance';
import { waitForAgentWork } from '../subagents/wait';
import { MULTI_AGENT_SCHEMA, MULTI_AGENT_TOOL_ID, validateMultiAgentArgs } from './arguments';
import { type MultiAgentTaskResult, startRole } from './roles';

const STEERED_NOTES =
  'Root Steering arrived while sub-agents were running. Their existing runs continue in the background; do not start sibling replacements.';

/**
 * The two optional fields appear only when steering ended the wait before the roles were done.
 */
interface MultiAgentRunResult {
  results: MultiAgentTaskResult[];
  totalElapsedMs: number;
  synthesisNotes: string;
  waitDisposition?: 'steered';
  pendingAgentRunIds?: string[];
}

/**
 * The limits in the description are typed out by hand, so they need an edit when the constants
 * behind the schema change.
 */
export const multiAgentRunTool = nativeTool<Fields>(
  {
    name: MULTI_AGENT_TOOL_ID,
    title: 'Multi-agent run',
    description:
      'Fan the active model into 1–5 role-prompted sub-agents (planner / reader / verifier / reviewer / coworker). Each sub-agent reasons only on the supplied bounded context — no tool use, no nested fan-out, ≤32 KB context per task, 60s default per-task timeout. Returns a JSON envelope: { results: [{role, output, error?, elapsedMs, tokensUsedEstimate?, callId}], totalElapsedMs, synthesisNotes }. Use for parallel planning + verification when the work decomposes cleanly into independent role-shaped sub-tasks. The main chat stream is not split; the run surfaces as one compact card.',
    inputSchema: MULTI_AGENT_SCHEMA,
    risks: ['network', 'read'],
    requiresApproval: false,
  },
  async (args, context): Promise<ToolAnswer> => {
    const envelope = await executeMultiAgentRun(args, context);
    // One failed role marks the whole call as 'error', though the envelope still holds the other
    // outputs. A steered call has no results yet and counts as 'done'.
    const status = envelope.results.some(({ error }) => error) ? 'error' : 'done';
    return { result: JSON.stringify(envelope, null, 2), status };
  },
);

async function executeMultiAgentRun(args: Fields, context: ToolCallContext): Promise<MultiAgentRunResult> {
  // Comes before anything with an effect, so a refused call leaves neither an identity nor a run.
  const { tasks, timeoutMs } = validateMultiAgentArgs(args);
  const { model: modelId, conversationId: parentConvId = null, callId: parentCallId, signal } = context;
  if (!modelId)
    throw new Error('multi_agent_run: active chat model is not available in tool context (internal error).');
  const turnRuntime = parentConvId ? turnRuntimeRegistry.lookupActive(parentConvId) : null;
  // Opened before the roles start because each of them carries the id, by which a revocation finds
  // the work to abort.
  const identityId = identityFor(parentConvId, tasks.length);
  const setting = { modelId, timeoutMs, signal, parentConvId, parentCallId, identityId, turnRuntime };

  const startedAt = Date.now();
  // Nothing is awaited in this loop, so the roles run side by side and the call takes about as
  // long as its slowest role.
  const roles = tasks.map((task, index) => startRole(task, index, setting));
  // The results do not reject, so `Promise.all` waits for every role and keeps the order of the
  // tasks. Settlement is recorded before the envelope is handed out.
  const work = Promise.all(roles.map(({ result }) => result)).then((results) => {
    recordSettlement(results, identityId, context);
    return { results, totalElapsedMs: Date.now() - startedAt, synthesisNotes: synthesisNotesFor(results) };
  });

  const wait = await waitForAgentWork(work, turnRuntime);
  if (wait.disposition === 'completed') return wait.value;
  // The roles go on after this call has returned, and the notice follows when they settle. It is
  // not awaited, since that would hold up the steered turn.
  void announceWhenSettled(MULTI_AGENT_TOOL_ID, wait.conversationId, work);
  const runIds = roles.map(({ runId }) => runId);
  return {
    results: [],
    totalElapsedMs: Date.now() - startedAt,
    synthesisNotes: STEERED_NOTES,
    waitDisposition: 'steered',
    pendingAgentRunIds: runIds.filter((runId) => turnRuntime?.classifyAgentTarget(runId) === 'steerable'),
  };
}

function identityFor(conversationId: string | null, taskCount: number): string | null {
  const label = `${MULTI_AGENT_TOOL_ID} (${taskCount} sub-agents)`;
  try {
    // No tools are requested, so nothing can need approval and only the id matters.
    return governFork({ conversationId, agentType: MULTI_AGENT_TOOL_ID, label }).identityId;
  } catch (error) {
    console.error('[multi-agent-run] orchestration governance failed (continuing):', error);
    // Without an identity the run goes on, but it is not charged and cannot be stopped by a
    // revocation.
    return null;
  }
}

/**
 * With three results and one error the note begins '2 of 3 sub-agent(s) returned'.
 */
function synthesisNotesFor(results: MultiAgentTaskResult[]): string {
  const returned = results.filter(({ error }) => !error).length;
  return returned === results.length
    ? `All ${returned} sub-agent(s) returned. Synthesise their outputs into a single response.`
    : `${returned} of ${results.length} sub-agent(s) returned. The rest errored or timed out; weigh them accordingly.`;
}

function recordSettlement(results: MultiAgentTaskResult[], identityId: string | null, context: ToolCallContext): void {
  const tokens = results.reduce((sum, { tokensUsedEstimate = 0 }) => sum + tokensUsedEstimate, 0);
  // Sums the time of each role, not the time on the clock: two parallel roles of 3 and 5 seconds
  // are charged 8 seconds, while `totalElapsedMs` shows about 5.
  const activeMs = results.reduce((sum, { elapsedMs }) => sum + elapsedMs, 0);
  // An error that escaped here would reject the combined promise and lose the outputs of roles
  // that had succeeded.
  try {
    recordChildCalls(results, context);
    settleRunSpend(identityId, tokens, activeMs);
  } catch (error) {
    console.error('[multi-agent-run] settlement callback failed:', error);
  }
}

/** Each role appears in the record of tool calls, under the call that started it. */
function recordChildCalls(results: MultiAgentTaskResult[], context: ToolCallContext): void {
  const { callId: parentCallId, conversationId, correlationId } = context;
  // Nothing would ever remove the rows of a deleted task.
  if (!parentCallId || (conversationId && isTaskGone(conversationId))) return;
  // Start and end are both written now, after the role has settled. The start is counted back from
  // the present: at 10,000 with 3,000 elapsed it is 7,000, so the recorded duration is the role's
  // own.
  for (const [taskIndex, { callId: id, role, output, error, elapsedMs }] of results.entries()) {
    const name = `${MULTI_AGENT_TOOL_ID}:${role}`;
    const finishedAt = Date.now();
    const call = { id, toolId: name, name, conversationId, args: { role, taskIndex }, parentCallId };
    toolRegistry.recordCallStart({ ...call, startedAt: finishedAt - elapsedMs, status: 'running' }, correlationId);
    const end = { result: output ?? undefined, error, finishedAt, parentCallId, correlationId };
    toolRegistry.recordCallEnd(id, { ...end, status: error ? 'error' : 'done' });
  }
}
