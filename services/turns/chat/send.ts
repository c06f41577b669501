// A user's message becomes a stored message and a running turn. The request stays open until that turn has ended.

import { randomUUID } from 'node:crypto';
import { type ChatSendResult, TURN_ALREADY_ACTIVE } from '#bridge';
import { errorMessage } from '#services/base';
import { createConversation, getConversation } from '#services/conversations';
import { saveStructuredUserMessage } from '../context/user-content';
import { finalizeTurn } from '../control/finalize';
import { whileStoppable } from '../control/interrupt';
import { type PreparedTurnInput, prepareSteerInput } from '../control/prepare-input';
import { turnRuntimeRegistry } from '../ledger/registry';
import type { TurnRuntime } from '../ledger/runtime';
import { emitError, isReplaced, recordChatError } from '../rounds/events';
import type { ResearchRoute } from '../unbuilt-domains';
import { dispatchQueuedFollowUpAfterCompletedTurn, runHeadlessTurn, startTurn } from './agent-turn';
import { answerByResearch, findRoute } from './research';
import { endStatusOf } from './unanswered';
import { type ValidChatSend, validateChatSendRequest } from './validate-send';

interface RoutedMessage {
  /** Without a routing prefix. */
  text: string;
  prepared?: PreparedTurnInput;
  route?: ResearchRoute | null;
}

export async function sendMessage(rawRequest: unknown): Promise<ChatSendResult> {
  const request = validateChatSendRequest(rawRequest);
  const { model } = request;
  const correlationId = randomUUID();
  let conversationId = request.conversationId ?? 'new';
  let runtime: TurnRuntime | undefined;
  try {
    if (request.conversationId === null) conversationId = createConversation(model).id;
    requireIdleTask(conversationId);
    const message = await whileStoppable(conversationId, async (stop) => {
      // A turn that was stopped a moment ago may still have words to save, and they come before this message.
      await turnRuntimeRegistry.whenIdle(conversationId);
      return routeMessage(conversationId, request, stop);
    });

    // Nothing waits from here to the start of the turn, so no other message can come in between.
    requireIdleTask(conversationId);
    const messageId = randomUUID();
    const content = message.prepared?.displayContent ?? message.text;
    const parts = message.prepared?.apiMessage.content;
    saveStructuredUserMessage({ id: messageId, conversationId, role: 'user', content, model }, parts);
    runtime = startTurn(conversationId, correlationId);

    await answer(runtime, request, messageId, message);
    return { conversationId, correlationId, turnId: runtime.turnId };
  } catch (error) {
    reportFailure(error, conversationId, correlationId, runtime);
    throw error;
  }
}

function requireIdleTask(conversationId: string): void {
  if (!getConversation(conversationId)) throw new Error('The task no longer exists.');
  if (turnRuntimeRegistry.lookupActive(conversationId)) throw new Error(TURN_ALREADY_ACTIVE);
}

/** A message with an image is never research. */
async function routeMessage(conversationId: string, request: ValidChatSend, stop: AbortSignal): Promise<RoutedMessage> {
  const { content, input, model } = request;
  const prepared = input && (await prepareSteerInput(input, model));
  if (input?.some(({ type }) => type !== 'text')) return { text: content, prepared };

  const route = await findRoute(conversationId, prepared?.displayContent ?? content, stop);
  if (!route) return { text: content, prepared };
  const text = route.kind === 'research' ? route.body : route.content;
  return { text, route, prepared: input && (await prepareSteerInput([{ type: 'text', text }], model)) };
}

async function answer(runtime: TurnRuntime, request: ValidChatSend, messageId: string, message: RoutedMessage) {
  const { model, activeSkillIds } = request;
  const { text, prepared, route } = message;
  if (route?.kind === 'research' && (await answerByResearch(runtime, model, route))) {
    finalizeTurn({
      runtime,
      status: 'completed',
      model,
      activeSkillIds,
      steerRecoveryReason: 'research completed before pending Steering reached an ordinary model boundary',
      dispatchQueue: dispatchQueuedFollowUpAfterCompletedTurn,
    });
    return;
  }
  await runHeadlessTurn({
    conversationId: runtime.conversationId,
    model,
    activeSkillIds,
    runtime,
    promptBody: text,
    injectedUserMessage: prepared && { messageId, apiMessage: prepared.apiMessage },
  });
}

function reportFailure(error: unknown, conversationId: string, correlationId: string, runtime?: TurnRuntime): void {
  const message = errorMessage(error) || 'unknown error';
  if (runtime) {
    const steerRecoveryReason = `turn failed before Steering delivery: ${message}`;
    finalizeTurn({ runtime, status: endStatusOf(runtime, error), steerRecoveryReason });
  }
  if (!runtime || !isReplaced(runtime)) emitError(conversationId, message);
  const errorClass = error instanceof Error ? error.name : 'Error';
  recordChatError({ conversationId, correlationId }, message, { errorClass });
}
