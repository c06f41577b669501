// What a sub-agent says and hears: its first messages, the user's steers, and the requests to mend a malformed answer.

import type { Fields } from '#bridge';
import { trimmedText, untilAborted } from '#services/base';
import { type ApiMessage, type ChatOnceResult, resolveModel } from '#services/providers';
import { consumeSteersAtBoundary, recoverTargetSteers, type TurnRuntime, toAcceptableMessages } from '#services/turns';
import { buildSchemaInstruction, buildSchemaRetryPrompt, parseStructuredAnswer } from './structured-answer';
import type { SubagentType } from './types';

const SUBAGENT_SCHEMA_RETRY_MAX = 3;

export interface Assignment {
  prompt: string;
  /** Material to reason over. */
  context?: string;
  outputFormat?: string;
  /** Asks for JSON of this shape. */
  schema?: Fields;
  /** The parent's turn, through which the user can steer the run. */
  turnRuntime?: TurnRuntime | null;
}

interface Speaker {
  runId: string;
  modelId: string;
  signal: AbortSignal;
  complete(messages: ApiMessage[]): Promise<ChatOnceResult>;
}

export interface Answer {
  /** The parsed value under a schema, else the reply. */
  output: unknown;
  rawOutput: string;
  rawReasoning?: string;
}

/**
 * Asks until a reply stands: no steer waits, and it fits the schema. Nothing is awaited between the last look for
 * steers and the end of the registration, or one could be accepted that nobody delivers.
 */
export async function holdDialogue(type: SubagentType, assignment: Assignment, speaker: Speaker): Promise<Answer> {
  const { schema, turnRuntime: turn } = assignment;
  const { runId, modelId, signal } = speaker;
  const messages = buildForkAgentMessages(type, assignment);
  const request = { provider: resolveModel(modelId).provider, sendsTools: false };
  let failedAttempts = 0;
  turn?.registerSteerableAgent(runId);
  try {
    while (true) {
      const { content, reasoning } = await speaker.complete(toAcceptableMessages(messages, request));
      messages.push({ role: 'assistant', content });

      let delivered = 0;
      while (turn && delivered === 0 && hasSteerFor(turn, runId)) {
        ({ delivered } = await untilAborted(consumeSteersAtBoundary(turn, messages, modelId, runId), signal));
      }
      if (delivered > 0) continue;

      try {
        const output = schema ? parseStructuredAnswer(content, schema) : content;
        return { output, rawOutput: content, rawReasoning: reasoning };
      } catch (error) {
        if (++failedAttempts === SUBAGENT_SCHEMA_RETRY_MAX) throw error;
        messages.push({ role: 'user', content: buildSchemaRetryPrompt(error) });
      }
    }
  } catch (error) {
    if (turn) giveBackSteers(turn, runId);
    throw error;
  } finally {
    turn?.unregisterSteerableAgent(runId);
  }
}

function buildForkAgentMessages(type: SubagentType, { prompt, context, outputFormat, schema }: Assignment) {
  const format = trimmedText(outputFormat);
  const system = [type.systemPrompt, schema && buildSchemaInstruction(schema)];
  const user = [
    trimmedText(context) && `<context>\n${context}\n</context>`,
    format && `<output_format>\n${format}\n</output_format>`,
    prompt.trim(),
  ];
  return [
    { role: 'system', content: system.filter(Boolean).join('\n\n') },
    { role: 'user', content: user.filter(Boolean).join('\n\n') },
  ] as ApiMessage[];
}

/** A turn that is ending delivers nothing more; it gives its steers back itself. */
function hasSteerFor(turn: TurnRuntime, runId: string): boolean {
  return turn.status === 'running' && !turn.signal.aborted && turn.steersFor(runId).length > 0;
}

function giveBackSteers(turn: TurnRuntime, runId: string): void {
  try {
    recoverTargetSteers(turn, runId, 'child failed before accepted Steering could be delivered');
  } catch (error) {
    console.error('[subagent-runner] target Steer recovery failed:', error);
  }
}
