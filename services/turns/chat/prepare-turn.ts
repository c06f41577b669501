// Gathers what the first round of a turn needs: history, system prompt, tools and goals.

import { type ModelDescriptor, typedTextOf } from '#bridge';
import { withinLimit } from '#services/base';
import { buildChaptersBlock, buildMemoryBlock, buildMemoryIndexBlock, getTaskWorkspace } from '#services/conversations';
import { getSkill } from '#services/extensions';
import { buildRetrievalBlock } from '#services/knowledge';
import { type ApiMessage, chatOnce, resolveModel } from '#services/providers';
import { readSetting, readSettings } from '#services/settings';
import {
  extractGoals,
  looksMutatingIntent,
  recordExtractedGoals,
  resolveWorldModelConfig,
} from '#services/verification';
import { buildTaskNotificationsBlock } from '../async-events/prompt-block';
import { drainAsyncEventsForPrompt } from '../async-events/store';
import { readAgentsMd } from '../context/agents-md';
import { buildApiMessagesFromStoredMessages } from '../context/api-messages';
import { loadHistory } from '../context/history';
import { type ActiveSkill, buildSystemPrompt } from '../context/system-prompt';
import type { TurnRuntime } from '../ledger/runtime';
import { buildDispatchTools } from '../rounds/tool-lists';
import type { RunningTurn } from '../rounds/turn';
import { loadModelConfig, mergeAgenticSkillIds } from './settings';

/**
 * Goal extraction is awaited before the first round, so without a limit a slow extraction model
 * would hold up the whole turn.
 */
const GOAL_EXTRACTION_LIMIT_MS = 30_000;

export interface TurnRequest {
  conversationId: string;
  model: string;
  activeSkillIds?: string[];
  /** The user's request as text, for the hooks, the search in attached documents and the goal extraction. */
  promptBody?: string;
  /** The user's message in provider form, images included. It stands last, in place of its stored row. */
  injectedUserMessage?: { messageId: string; apiMessage: ApiMessage };
}

/**
 * The waits run one after the other: document search, history, then goal extraction. Failures in
 * the first two end the preparation, while a failed goal extraction is only logged. The result
 * starts at round 0 with nothing counted yet.
 */
export async function prepareTurn(request: TurnRequest, runtime: TurnRuntime): Promise<RunningTurn> {
  const { conversationId, model, promptBody = '', injectedUserMessage: injected } = request;
  // Compressing the history can take long, and the user may open another folder meanwhile.
  const workspacePath = getTaskWorkspace(conversationId);
  const documentsBlock = await buildRetrievalBlock(conversationId, typedTextOf(promptBody), runtime.signal);
  const descriptor = resolveModel(model);
  const past = await loadHistory(conversationId, descriptor, runtime.signal);
  // The message was stored before the turn began, so the history may already hold it. Its row is
  // dropped here because the provider form is pushed at the end, and the model would otherwise
  // read it twice. Without an injected message the comparison is with undefined, and every row
  // stays.
  const history = past.filter(({ id }) => id !== injected?.messageId);
  // Composed after the search and the history have been awaited, so settings, memory and pending
  // events are read as they stand then, not as they stood when the turn started.
  const systemPrompt = composeSystemPrompt(request, descriptor, workspacePath, documentsBlock);
  const tools = buildDispatchTools(conversationId, descriptor.provider);
  // When the user stops the turn during this wait, it throws and no turn is returned.
  await extractTurnGoals(request, runtime, workspacePath);

  const messages = buildApiMessagesFromStoredMessages(systemPrompt, history, model);
  if (injected) messages.push(injected.apiMessage);
  const { params } = loadModelConfig(model);
  return {
    runtime,
    model,
    descriptor,
    params,
    workspacePath,
    messages,
    tools,
    round: 0,
    reasonings: [],
    characters: 0,
  };
}

function composeSystemPrompt(
  request: TurnRequest,
  descriptor: ModelDescriptor,
  workspacePath: string,
  documentsBlock: string,
): string {
  const { conversationId, model, activeSkillIds = [] } = request;
  // Runs without waiting, so the coding role, the skills and the tool surface all come from the
  // same state of the settings.
  return buildSystemPrompt({
    modelId: model,
    systemPromptOverride: loadModelConfig(model).systemPromptOverride,
    contractRole: readSetting('agenticCodingMode') ? 'coding' : undefined,
    agentsMd: readAgentsMd(workspacePath),
    ...readMemoryBlocks(),
    taskNotificationsBlock: buildTaskNotificationsBlock(drainAsyncEventsForPrompt(conversationId)),
    documentsBlock,
    chaptersBlock: buildChaptersBlock(conversationId),
    skills: loadSkills(mergeAgenticSkillIds(activeSkillIds)),
    lazySkillBodies: readSetting('toolSurface') === 'lazy',
    supportsNativeTools: descriptor.supportsTools,
  });
}

/**
 * Both blocks or neither: if the index fails, the memory block built just before it is dropped
 * too. Callers spread the result into the prompt's fields, where an empty object adds nothing.
 */
export function readMemoryBlocks(): { memoryBlock?: string; memoryIndexBlock?: string } {
  try {
    return { memoryBlock: buildMemoryBlock(), memoryIndexBlock: buildMemoryIndexBlock() };
  } catch (error) {
    console.error('[chat] memory could not be read; the turn proceeds without it:', error);
    return {};
  }
}

function loadSkills(ids: string[]): ActiveSkill[] {
  // An id that has no skill becomes an empty list, which flatMap removes, so a skill deleted since
  // it was switched on does not stop the turn. Skills with empty content are left out as well.
  return ids.flatMap((id) => getSkill(id) ?? []).filter(({ content }) => content !== '');
}

/** Notes what the request asks for, so that the follow-through check can hold the answer to it. */
async function extractTurnGoals(request: TurnRequest, runtime: TurnRuntime, workspacePath: string): Promise<void> {
  const { model, promptBody = '' } = request;
  const { conversationId, correlationId } = runtime;
  const { mode, followThroughRounds, extractionModel } = resolveWorldModelConfig(readSettings());
  // All three conditions must hold, or no model call is made: full mode, at least one
  // follow-through round, and a request that looks as if it wants something changed. With
  // followThroughRounds at 0 nothing would use the goals.
  if (mode !== 'full' || followThroughRounds <= 0 || !looksMutatingIntent(promptBody)) return;

  const audit = { correlationId, conversationId, role: 'goal-extraction', purpose: 'other' } as const;
  // Hands the extraction a way to ask a model, with the audit data already bound, so that its
  // calls are booked under this turn's correlation id.
  const ask = (messages: ApiMessage[], modelId: string, signal?: AbortSignal) =>
    chatOnce(messages, modelId, signal, audit);
  try {
    const { subtasks } = await withinLimit(GOAL_EXTRACTION_LIMIT_MS, runtime.signal, (signal) =>
      extractGoals(promptBody, extractionModel ?? model, ask, signal),
    );
    // Uses the folder read at the start of the preparation, not the one that may be open by now.
    recordExtractedGoals(conversationId, subtasks, workspacePath);
  } catch (error) {
    // A stop by the user must end the turn, so it is thrown on. Running out of time leaves the
    // turn's own signal untouched, and the turn goes on without goals.
    runtime.signal.throwIfAborted();
    console.error('[chat] goal extraction failed; turn proceeds without a ledger:', error);
  }
}
