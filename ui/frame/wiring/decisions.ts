import type { Off } from '#bridge';
import { useInlineApprovalsStore, useQuestionsStore } from '#ui/state';
import { queueApproval } from '../approvals/routing';

/** Every approval is also pushed as "mcp:confirmationRequired". Hearing that too would show it twice. */
export function wireDecisions(): Off[] {
  const { askUser, chat, tools } = window.api;
  const settle = ({ callId }: { callId: string }) => useInlineApprovalsStore.getState().dismiss(callId);
  return [
    tools.onApprovalRequired(queueApproval),
    tools.onApprovalResolved(settle),
    chat.onToolCallResult(settle),
    askUser.onAwaiting(useQuestionsStore.getState().add),
  ];
}
