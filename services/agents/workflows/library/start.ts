// Joins a run to the rest of the program: the models, the window, the library, the memories and the user.

import { isMemoryType, type MemoryFilter, type MemoryWriteInput, workflows } from '#bridge';
import { fieldsOf, isRecord, push, requiredText, trimmedText } from '#services/base';
import { deleteMemoryFile, listMemoryFiles, writeMemoryFile } from '#services/conversations';
import { type ApiMessage, chatOnce, getActiveModel } from '#services/providers';
import { getAskUserRuntime } from '#services/tools';
import { enterWork } from '../../live-work';
import type { ForkRunnerInput } from '../../subagents/fork';
import { runWorkflow, type WorkflowRunHandle, type WorkflowRunInput } from '../engine/engine';
import type { WorkflowDeps } from '../engine/run';
import { getWorkflow } from './library';

/** The prompts of the agent types speak of tools. Unless told, a model makes up what they would have found. */
const NO_TOOLS =
  'You have no tools in this run and see only the text given here. Do not claim to have searched, read or run anything; say what is missing.';

/** Stop and quit reach the run until it has ended. */
export function startWorkflow(input: WorkflowRunInput): WorkflowRunHandle {
  const handle = runWorkflow(input, buildDeps());
  const { runId: id, abort, promise: settled } = handle;
  enterWork({ id, kind: 'workflow', conversationId: null, identityId: null, abort, settled });
  return handle;
}

function buildDeps(): WorkflowDeps {
  return {
    forkDeps: { runner: completeWithoutTools, defaultModel: getActiveModel() },
    progress: (event) => push(workflows.onProgress, event),
    loadNamedWorkflow,
    memory: {
      list: (filter) => listMemoryFiles(parseMemoryFilter(filter)),
      write: (input) => writeMemoryFile(parseMemoryWrite(input)),
      delete: deleteMemoryFile,
    },
    askUser: (input, signal) => getAskUserRuntime().ask(input, signal),
  };
}

function completeWithoutTools({ messages, modelId, signal, agentType, runId }: ForkRunnerInput) {
  const told = messages.map(
    (message): ApiMessage =>
      message.role === 'system' ? { ...message, content: `${message.content}\n\n${NO_TOOLS}` } : message,
  );
  return chatOnce(told, modelId, signal, { purpose: 'sub-agent', role: agentType, correlationId: runId });
}

async function loadNamedWorkflow(name: string): Promise<string> {
  const entry = await getWorkflow(name);
  if (!entry) throw new Error(`workflow "${name}" not found in library`);
  return entry.source;
}

function parseMemoryFilter(filter: unknown): MemoryFilter {
  const { type, projectSlug } = fieldsOf(filter);
  return { type: isMemoryType(type) ? type : undefined, projectSlug: trimmedText(projectSlug) || undefined };
}

/** The store copes with anything in the other fields. */
function parseMemoryWrite(input: unknown): MemoryWriteInput {
  if (!isRecord(input)) throw new Error('memory.write requires an object');
  const name = requiredText(input.name, 'memory.write: name');
  return { ...input, name, body: requiredText(input.body, 'memory.write: body') } as MemoryWriteInput;
}
