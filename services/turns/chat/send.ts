// A user's message becomes a stored message and a running turn. The request stays open until that turn has ended.

import { randomUUID } from 'node:crypto';
import { type ChatSendResult, type InputItem, TURN_ALREADY_ACTIVE } from '#bridge';
import { errorMessage } from '#services/base';
import { createConversation, getConversation } from '#services/conversations';
import type { ResearchRoute } from '#services/knowledge';
import { saveStructuredUserMessage } from '../context/user-content';
import { finalizeTurn } from '../control/finalize';
import { whileStoppable } from '../control/interrupt';
import { type PreparedTurnInput, prepareSteerInput } from '../control/prepare-input';
import { turnRuntimeRegistry } from '../ledger/registry';
import type { TurnRuntime } from '../ledger/runtime';
import { emitError, isReplaced, recordChatError } from '../rounds/events';
import { dispatchQueuedFollowUpAfterCompletedTurn, runHeadlessTurn, startTurn } from './agent-turn';
import { answerByResearch, findRoute } from './research';
import { endStatusOf } from './unanswered';
import { type ValidChatSend, validateChatSendRequest } from './validate-send';

interface RoutedMessage {
  /** What was typed, without a routing prefix. */
  text: string;
  /**
   * Set only when the request came with input items; a plain text message has none.
   */
  prepared?: PreparedTurnInput;
  /**
   * Undefined when nothing was routed, null when the router failed. Both lead to an ordinary turn.
   */
  route?: ResearchRoute | null;
}

export async function sendMessage(rawRequest: unknown): Promise<ChatSendResult> {
  // Stands outside the try: a malformed request is thrown straight back, with no error event and
  // no recorded error.
  const request = validateChatSendRequest(rawRequest);
  const { model } = request;
  const correlationId = randomUUID();
  // Failures are reported under this id. Until a new task exists, "new" stands in, so that even a
  // failed creation can be reported.
  let conversationId = request.conversationId ?? 'new';
  let runtime: TurnRuntime | undefined;
  try {
    if (request.conversationId === null) conversationId = createConversation(model).id;
    // Refuses early, before any time is spent on routing and preparing the input.
    requireIdleTask(conversationId);
    const message = await whileStoppable(conversationId, async (stop) => {
      // A turn that was stopped a moment ago may still have words to save, and they come before this message.
      await turnRuntimeRegistry.whenIdle(conversationId);
      return routeMessage({ conversationId, correlationId }, request, stop);
    });

    // Nothing waits from here to the start of the turn, so no other message can come in between.
    requireIdleTask(conversationId);
    const messageId = randomUUID();
    const content = message.prepared?.displayContent ?? message.text;
    const parts = message.prepared?.apiMessage.content;
    // Saved before the turn starts, so the message survives if the turn fails. The same id later
    // lets prepareTurn leave this row out of the history.
    saveStructuredUserMessage({ id: messageId, conversationId, role: 'user', content, model }, parts);
    // Once this is set, a failure must also finalize the turn, which the catch block does through
    // reportFailure.
    runtime = startTurn(conversationId, correlationId);

    await answer(runtime, request, messageId, message);
    return { conversationId, correlationId, turnId: runtime.turnId };
  } catch (error) {
    reportFailure(error, conversationId, correlationId, runtime);
    // Thrown on after reporting, so the request itself fails too.
    throw error;
  }
}

function requireIdleTask(conversationId: string): void {
  if (!getConversation(conversationId)) throw new Error('The task no longer exists.');
  if (turnRuntimeRegistry.lookupActive(conversationId)) throw new Error(TURN_ALREADY_ACTIVE);
}

/** Only what the user typed is routed. In an input it comes first, and every further item is an attachment. */
async function routeMessage(
  ids: { conversationId: string; correlationId: string },
  { content, input, model }: ValidChatSend,
  stop: AbortSignal,
): Promise<RoutedMessage> {
  // Gives undefined when the request had no input items. Otherwise it runs after routing, so the
  // prepared message holds the text without its routing prefix.
  const prepare = (items: InputItem[]) => input && prepareSteerInput(joinedIfAllText(items), model);
  const items = input ?? [{ type: 'text', text: content }];
  const [first, ...attachments] = items;
  // With no text in first place there is nothing to route, so the items are prepared as they came.
  if (first?.type !== 'text') return { text: content, prepared: await prepare(items) };

  // When nothing was typed, the first item is an attachment too.
  const hasAttachments = attachments.length > 0 || !content.trim();
  const route = await findRoute(first.text, { ...ids, taskModel: model, hasAttachments }, stop);
  // The route's body replaces what was typed; after a failed routing the typed text is kept whole.
  const text = route?.body ?? first.text;
  return { text, route, prepared: await prepare([{ type: 'text', text }, ...attachments]) };
}

function joinedIfAllText(items: InputItem[]): InputItem[] {
  if (!items.every((item) => item.type === 'text')) return items;
  // The two texts "Fix this" and "see log" become one item with a blank line between them. A
  // single item of another type leaves the list as it was.
  return [{ type: 'text', text: items.map(({ text }) => text).join('\n\n') }];
}

async function answer(runtime: TurnRuntime, request: ValidChatSend, messageId: string, message: RoutedMessage) {
  const { model, activeSkillIds } = request;
  const { text, prepared, route } = message;
  // A research run that returns false falls through to the ordinary turn below, on the same
  // runtime. Only a finished report ends the turn here, and then the turn must be finalized at
  // this point.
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
  // Without prepared input no message is injected, so the stored row stays in the history and
  // serves as the user's message.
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
  // A failure before the turn started has no runtime, so there is nothing to finalize and only the
  // error is reported.
  if (runtime) {
    const steerRecoveryReason = `turn failed before Steering delivery: ${message}`;
    finalizeTurn({ runtime, status: endStatusOf(runtime, error), steerRecoveryReason });
  }
  // A turn that another has replaced sends no error event, which would otherwise show up in the
  // conversation of its successor. The error is still recorded below.
  if (!runtime || !isReplaced(runtime)) emitError(conversationId, message);
  const errorClass = error instanceof Error ? error.name : 'Error';
  recordChatError({ conversationId, correlationId }, message, { errorClass });
}
