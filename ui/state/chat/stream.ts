// What a running turn pushes. Actions that take an event serve every task; the others only the selected one.

import type {
  ArtifactEditProposal,
  ChatChunkEvent,
  ChatDoneEvent,
  Message,
  MessageDocument,
  StreamVitals,
  TaskEvent,
  VisualizationState,
} from '#bridge';
import { type ArtifactActivity, NO_STREAM, type RunPhase, type Slice, withMessage } from './record';
import { type RoundText, roundOf, rounds, runningFields } from './rounds';
import { getConversationFollowUpState } from './turn-state';

export interface StreamActions {
  /** Both reach the store with the next animation frame, together with all that came before it. */
  appendStreamChunk(event: ChatChunkEvent): void;
  appendReasoningChunk(event: ChatChunkEvent): void;
  /** A saved message. The turn goes on until it settles. */
  finishStream(event: ChatDoneEvent): void;
  continueStreamAfterRound(event: ChatDoneEvent): void;
  /** Ends the stream unless a turn runs: an error names no turn, and may be that of a refused send. */
  streamError(event: TaskEvent): void;
  appendSteerUserMessage(message: Message): void;
  appendStreamingDocument(document: MessageDocument): void;
  upsertStreamingVisualization(visualization: VisualizationState): void;
  upsertArtifactEditProposal(proposal: ArtifactEditProposal): void;
  upsertArtifactActivity(activity: ArtifactActivity): void;
  setStreamingVitals(vitals: StreamVitals | null): void;
  setRunPhase(phase: RunPhase | null): void;
  /** Empties the transcript on screen. Nothing stored changes. */
  clearVisibleMessages(): void;
}

export const streamSlice: Slice<StreamActions> = (set, get) => {
  const isSelected = (taskId: string) => get().activeConversationId === taskId;
  const isRunning = (taskId: string) =>
    runningFields(taskId, getConversationFollowUpState(get().turnControlByConversation, taskId)).isStreaming;
  let frame: number | undefined;

  function append(field: keyof RoundText, { conversationId, content, restart }: ChatChunkEvent): void {
    if (restart) rounds.delete(conversationId);
    const round = roundOf(conversationId);
    rounds.set(conversationId, { ...round, [field]: round[field] + content });
    if (frame === undefined && isSelected(conversationId)) frame = requestAnimationFrame(showRound);
  }

  function showRound(): void {
    frame = undefined;
    const taskId = get().activeConversationId;
    if (taskId) set(roundOf(taskId));
  }

  return {
    appendStreamChunk: (event) => append('streamingContent', event),
    appendReasoningChunk: (event) => append('streamingReasoning', event),

    finishStream({ conversationId, message }) {
      const isStreaming = isRunning(conversationId);
      const endsRound = !isStreaming || holdsRound(message, roundOf(conversationId));
      if (endsRound) rounds.delete(conversationId);
      void get().loadConversations();
      if (!isSelected(conversationId)) return;
      set({ messages: withMessage(get().messages, message), isStreaming, ...(endsRound && NO_STREAM) });
    },

    continueStreamAfterRound({ conversationId, message }) {
      rounds.delete(conversationId);
      if (!isSelected(conversationId)) return;
      // Only the turn's answer will carry its cards, so they stay until then.
      const { streamingDocuments, streamingVisualizations } = get();
      set({
        ...NO_STREAM,
        streamingDocuments,
        streamingVisualizations,
        messages: withMessage(get().messages, message),
        isStreaming: true,
        streamStartedAt: Date.now(),
        runPhase: 'understanding',
      });
    },

    streamError({ conversationId }) {
      if (isRunning(conversationId)) return;
      rounds.delete(conversationId);
      if (isSelected(conversationId)) set({ ...NO_STREAM, isStreaming: false });
    },

    appendSteerUserMessage: (message) => set({ messages: withMessage(get().messages, message) }),
    appendStreamingDocument: (document) => set({ streamingDocuments: [...get().streamingDocuments, document] }),
    upsertStreamingVisualization: (visualization) =>
      set({ streamingVisualizations: upsert(get().streamingVisualizations, visualization, 'callId') }),
    upsertArtifactEditProposal: (proposal) =>
      set({ artifactEditProposals: upsert(get().artifactEditProposals, proposal, 'id') }),
    upsertArtifactActivity: (activity) => set({ artifactActivities: upsert(get().artifactActivities, activity, 'id') }),
    setStreamingVitals: (streamingVitals) => set({ streamingVitals }),
    setRunPhase: (runPhase) => set({ runPhase }),

    clearVisibleMessages() {
      rounds.delete(get().activeConversationId ?? '');
      set({ messages: [], streamingContent: '', streamingReasoning: '' });
    },
  };
};

/**
 * Whether the message is the saved form of what is streaming. A note in mid-turn is not, nor is the partial answer of
 * a stopped turn that arrives after the next one has begun. Text that is not recognised goes when its turn settles.
 */
function holdsRound(message: Message, round: RoundText): boolean {
  const [content, reasoning] = [round.streamingContent.trim(), round.streamingReasoning.trim()];
  if (message.role !== 'assistant') return false;
  if (content) return (message.contentRaw ?? message.content).includes(content);
  return reasoning !== '' && Boolean(message.reasoning?.includes(reasoning));
}

function upsert<Entry>(entries: Entry[], entry: Entry, key: keyof Entry): Entry[] {
  const index = entries.findIndex((held) => held[key] === entry[key]);
  return index < 0 ? [...entries, entry] : entries.with(index, entry);
}
