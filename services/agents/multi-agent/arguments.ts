/*
 * States what a `multi_agent_run` call may contain, once as a schema for the model and once as a
 * check of the arguments that really arrive. Both use the same constants, so the limits a model
 * reads are those it is held to. A faulty task throws and refuses the whole call, whereas a
 * timeout that is too long is merely lowered.
 */
import type { Fields } from '#bridge';
import { asString, isRecord, trimmedText } from '#services/base';
import { objectSchema } from '#services/tools';
import { SUBAGENT_MAX_CONTEXT_BYTES } from '../subagents/errors';
import { SUBAGENT_DEFAULT_TIMEOUT_MS } from '../subagents/fork';

export const MULTI_AGENT_TOOL_ID = 'multi_agent_run';

const MULTI_AGENT_MAX_TASKS = 5;
const MULTI_AGENT_MAX_TIMEOUT_MS = 300_000;
/**
 * Serves as the schema's enum and as the check, and the chosen name later becomes the sub-agent's
 * type.
 */
const SUPPORTED_ROLES = ['planner', 'reader', 'verifier', 'reviewer', 'coworker'];

export interface MultiAgentTask {
  role: string;
  prompt: string;
  context: string;
  outputFormat?: string;
}

const TASK_SCHEMA = objectSchema(
  {
    role: { type: 'string', enum: SUPPORTED_ROLES, description: 'Role-prompt template applied to this sub-agent.' },
    prompt: { type: 'string', description: 'Role-specific user prompt for this sub-agent.' },
    context: { type: 'string', description: `Bounded context payload (≤${SUBAGENT_MAX_CONTEXT_BYTES} bytes UTF-8).` },
    outputFormat: { type: 'string', description: 'Optional explicit output-format requirements (free text).' },
  },
  ['role', 'prompt', 'context'],
);

export const MULTI_AGENT_SCHEMA = objectSchema(
  {
    tasks: {
      type: 'array',
      minItems: 1,
      maxItems: MULTI_AGENT_MAX_TASKS,
      items: TASK_SCHEMA,
      description: `1–${MULTI_AGENT_MAX_TASKS} sub-tasks to fan out.`,
    },
    timeoutMs: { type: 'number', description: `Per-sub-agent timeout. Default ${SUBAGENT_DEFAULT_TIMEOUT_MS} ms.` },
  },
  ['tasks'],
);

export function validateMultiAgentArgs({ tasks, timeoutMs }: Fields): { tasks: MultiAgentTask[]; timeoutMs?: number } {
  // `refuse` returns `never`, so from here on the compiler knows that `tasks` is an array.
  if (!Array.isArray(tasks) || tasks.length === 0) refuse('"tasks" must be a non-empty array.');
  if (tasks.length > MULTI_AGENT_MAX_TASKS) {
    refuse(`too many tasks (${tasks.length}). Limit is ${MULTI_AGENT_MAX_TASKS}.`);
  }
  // Zero, a negative number or another type counts as not given, and the result is undefined. A
  // timeout of 400,000 is cut to 300,000.
  const hasTimeout = typeof timeoutMs === 'number' && timeoutMs > 0;
  return {
    tasks: tasks.map((task, index) => validateTask(task, `tasks[${index}]`)),
    timeoutMs: hasTimeout ? Math.min(timeoutMs, MULTI_AGENT_MAX_TIMEOUT_MS) : undefined,
  };
}

function validateTask(task: unknown, place: string): MultiAgentTask {
  if (!isRecord(task)) refuse(`${place} must be an object.`);
  // Role and prompt are trimmed, so a blank prompt is refused as empty. The context keeps its
  // blanks, and a missing one becomes ''.
  const [role, prompt, context] = [trimmedText(task.role), trimmedText(task.prompt), asString(task.context) ?? ''];
  if (!SUPPORTED_ROLES.includes(role)) {
    refuse(`${place}.role "${role}" is not supported. Allowed: ${SUPPORTED_ROLES.join(', ')}.`);
  }
  if (!prompt) refuse(`${place}.prompt must be a non-empty string.`);
  // The cap counts UTF-8 bytes, not characters: 16,385 letters 'é' take 32,770 bytes and exceed
  // 32,768.
  if (Buffer.byteLength(context) > SUBAGENT_MAX_CONTEXT_BYTES) {
    refuse(`${place}.context exceeds the ${SUBAGENT_MAX_CONTEXT_BYTES}-byte cap.`);
  }
  return { role, prompt, context, outputFormat: asString(task.outputFormat) };
}

/**
 * The tool's name goes in front, so the message says which tool refused the call.
 */
function refuse(reason: string): never {
  throw new Error(`${MULTI_AGENT_TOOL_ID}: ${reason}`);
}
