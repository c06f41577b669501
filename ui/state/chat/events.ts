/*
 * Connects the events that the back end pushes to the actions of the chat and plan stores.
 * Streamed text, the ends of rounds and turns, and errors go to the store whichever task they
 * belong to, with the event that names it. The others pass through ifSelected and are dropped
 * unless their task is the selected one. The function returned ends all the subscriptions.
 */
import type { Off, TaskEvent } from '#bridge';
import { usePlanStore } from '../plan';
import { reportChatError } from './send';
import { useChatStore } from './store';

/** Feeds the chat store with what the back end pushes. */
export function followChatEvents(): Off {
  const { chat, plan } = window.api;
  // Take only actions from this snapshot, since its data grow old while the subscriptions last.
  const store = useChatStore.getState();

  const subscriptions = [
    chat.onChunk(store.appendStreamChunk),
    chat.onReasoning(store.appendReasoningChunk),
    chat.onDone(store.finishStream),
    chat.onRoundComplete(store.continueStreamAfterRound),
    chat.onError((event) => {
      store.streamError(event);
      reportChatError(event.error || 'Chat error');
    }),
    chat.onTurnStarted(store.applyTurnStarted),
    chat.onTurnSettled((event) => {
      store.applyTurnSettled(event);
      // Read again only for a persisted turn, and after the event itself has been applied.
      if (event.persisted) void store.hydrateTurnControl(event.conversationId);
    }),
    chat.onUserMessage(
      ifSelected(({ conversationId, message }) => {
        store.appendSteerUserMessage(message);
        void store.hydrateTurnControl(conversationId);
      }),
    ),
    chat.onToolCall(ifSelected(store.addToolCall)),
    chat.onToolCallResult(ifSelected(store.updateToolCall)),
    chat.onDocumentCreated(ifSelected(({ document }) => store.appendStreamingDocument(document))),
    chat.onVisualizationState(ifSelected(({ visualization }) => store.upsertStreamingVisualization(visualization))),
    chat.onArtifactEditProposed(ifSelected(({ proposal }) => store.upsertArtifactEditProposal(proposal))),
    chat.onPhase(ifSelected(({ phase }) => store.setRunPhase(phase === 'done' || phase === 'error' ? null : phase))),
    chat.onStreamingVitals(ifSelected(({ conversationId: _task, ...vitals }) => store.setStreamingVitals(vitals))),
    plan.onUpdated(ifSelected(({ snapshot }) => usePlanStore.getState().applyUpdate(snapshot))),
  ];
  return () => {
    for (const off of subscriptions) off();
  };
}

/**
 * Compares when the event arrives and not when subscribing, so the filter follows the user from
 * task to task.
 */
function ifSelected<Event extends TaskEvent>(act: (event: Event) => void): (event: Event) => void {
  return (event) => {
    if (event.conversationId === useChatStore.getState().activeConversationId) act(event);
  };
}
