import { errorMessage, type ToolCallEvent, type ToolCallResultEvent } from '#bridge';
import { request } from '../request';
import { useToolsStore } from '../tools';
import type { Slice } from './record';
import {
  HISTORY,
  hydrateToolHistory,
  isUnderWay,
  loadToolLedger,
  mergeToolHistory,
  type ToolCallCard,
} from './tool-history';

export interface ToolCallActions {
  /** Reads the selected task's ledger, and rebuilds its cards. */
  refreshToolHistory(): Promise<void>;
  addToolCall(event: ToolCallEvent): void;
  updateToolCall(event: ToolCallResultEvent): void;
}

let toolHistoryGeneration = 0;

export const toolCallSlice: Slice<ToolCallActions> = (set, get) => ({
  async refreshToolHistory() {
    const taskId = get().activeConversationId;
    if (!taskId) return;
    const generation = ++toolHistoryGeneration;
    const isCurrent = () => generation === toolHistoryGeneration && get().activeConversationId === taskId;
    set({ toolHistoryLoading: true, toolHistoryError: null });
    try {
      // Once nobody waits for the ledger, an empty page ends its reading.
      const records = await loadToolLedger(taskId, async (...page) =>
        isCurrent() ? request(window.api.tools.getCallsForConversation(...page)) : { success: true, data: [] },
      );
      // Only a tool's descriptor tells whether its calls are hidden.
      const tools = useToolsStore.getState();
      if (!tools.loaded && records.length + get().toolCalls.length > 0) await tools.loadStubs();
      if (!isCurrent()) return;
      const { messages, activeTurn, toolCalls } = get();
      const rebuilt = hydrateToolHistory(messages, records, activeTurn?.startedAt);
      set({ toolCalls: mergeToolHistory(rebuilt, toolCalls.filter(outranksLedger)), toolHistoryLoading: false });
    } catch (error) {
      const toolHistoryError = errorMessage(error) || 'Tool history could not be loaded';
      if (isCurrent()) set({ toolHistoryLoading: false, toolHistoryError });
    }
  },

  addToolCall({ conversationId: _task, ...call }) {
    const { toolCalls } = get();
    if (toolCalls.some((card) => card.callId === call.callId && card.serverId !== HISTORY)) return;
    set({ toolCalls: [...toolCalls.filter((card) => card.callId !== call.callId), { ...call, status: 'running' }] });
  },

  updateToolCall({ callId, status = 'success', result, duration }) {
    const { toolCalls } = get();
    const index = toolCalls.findLastIndex((card) => card.callId === callId);
    const card = toolCalls[index];
    if (card) set({ toolCalls: toolCalls.with(index, { ...card, status, result, duration, resultIsPreview: false }) });
  },
});

/** The ledger's page may have been read before the call ended, and never holds its whole result. */
function outranksLedger(card: ToolCallCard): boolean {
  return card.serverId !== HISTORY || (!isUnderWay(card) && card.status !== 'unknown' && !card.resultIsPreview);
}

/** A call that is cancelled with its turn sends no result. Only the ledger can tell how it ended. */
export function abandonCalls(cards: ToolCallCard[]): ToolCallCard[] {
  if (!cards.some(isUnderWay)) return cards;
  return cards.map((card) => (isUnderWay(card) ? { ...card, serverId: HISTORY, status: 'unknown' } : card));
}
