/*
 * Runs one role as a forked sub-agent that makes a single chat call, and turns every ending into a
 * result record. `startRole` returns at once with the run's id and a promise. An answer and a
 * failure take separate paths to an outcome, then meet in one step that adds the role, the elapsed
 * time and the call id.
 */
import { randomUUID } from 'node:crypto';
import { errorMessage } from '#services/base';
import { chatOnce } from '#services/providers';
import { buildAgentSystemPrompt } from '#services/turns';
import { SubagentAbortError } from '../subagents/errors';
import { type ForkAgentOptions, type ForkAgentResult, forkAgent } from '../subagents/fork';
import type { SubagentType } from '../subagents/types';
import type { MultiAgentTask } from './arguments';
import { detectSubAgentToolUseAttempt } from './tool-attempt';

const TOOL_ATTEMPT = 'sub-agent attempted a tool call; tool use is not permitted inside multi_agent_run';

export interface MultiAgentTaskResult {
  role: string;
  /** Null when the role failed. */
  output: string | null;
  error?: string;
  elapsedMs: number;
  /**
   * Missing for a failed role, also when a reply came but was refused as a tool call, so such a
   * role adds nothing to the spend.
   */
  tokensUsedEstimate?: number;
  callId: string;
}

/** What the roles of one call have in common. */
interface RoleSetting extends Omit<ForkAgentOptions, 'prompt' | 'agentType'> {
  modelId: string;
  parentCallId?: string;
}

type Outcome = Pick<MultiAgentTaskResult, 'output' | 'error' | 'tokensUsedEstimate'>;

/** The result never rejects: a failure is that role's error. */
export function startRole({ role, ...assignment }: MultiAgentTask, index: number, setting: RoleSetting) {
  // Taken out of the setting so that it does not travel into the fork's options.
  const { parentCallId = 'multi', ...options } = setting;
  // For parent 'call' and index 1 this gives something like 'call:1:3f9a0c2b'. The random part
  // keeps ids apart when several calls fall back to 'multi'.
  const callId = `${parentCallId}:${index}:${randomUUID().slice(0, 8)}`;
  const startedAt = Date.now();
  const { runId, promise } = forkAgent(
    { ...options, ...assignment, agentType: role },
    {
      // Only messages, model and signal reach the provider, so no tools are offered to it.
      runner: ({ messages, modelId, signal }) => chatOnce(messages, modelId, signal),
      defaultModel: setting.modelId,
      loadType: roleType,
    },
  );
  const result = promise
    .then(outcomeOfAnswer, outcomeOfFailure)
    .then(({ output, error, tokensUsedEstimate }): MultiAgentTaskResult => {
      return { role, output, error, elapsedMs: Date.now() - startedAt, tokensUsedEstimate, callId };
    });
  return { runId, result };
}

function roleType(role: string): SubagentType {
  const description = `multi_agent_run internal role: ${role}`;
  // The type is built on the spot from the role's name, with no tools allowed.
  return { name: role, description, allowedTools: [], systemPrompt: buildAgentSystemPrompt(role) };
}

function outcomeOfAnswer({ rawOutput, tokensUsedEstimate }: ForkAgentResult): Outcome {
  // The text is dropped along with the attempt, so the caller sees the error alone.
  if (detectSubAgentToolUseAttempt(rawOutput)) return { output: null, error: TOOL_ATTEMPT };
  return { output: rawOutput, tokensUsedEstimate };
}

function outcomeOfFailure(error: unknown): Outcome {
  // Timeouts and stops share one error class. Only a timeout sets `timedOutAfterMs`, and it keeps
  // its own message, such as 'timed out after 5 ms'.
  const cancelled = error instanceof SubagentAbortError && error.timedOutAfterMs === undefined;
  return { output: null, error: cancelled ? 'cancelled' : errorMessage(error) || 'unknown error' };
}
