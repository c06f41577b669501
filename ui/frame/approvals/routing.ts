import type { ApprovalRequest } from '#bridge';
import { useChatStore, useInlineApprovalsStore } from '#ui/state';

/** The tools that the user has allowed in the dialog since the window opened. */
const approvedSeen = new Set<string>();

export function rememberAllowed(request: ApprovalRequest): void {
  approvedSeen.add(approvalKey(request));
}

export function queueApproval(request: ApprovalRequest): void {
  const { push, pushModal } = useInlineApprovalsStore.getState();
  if (routeApproval(request) === 'chip' && chipWouldBeSeen(request)) push(request);
  else pushModal(request);
}

function routeApproval(request: ApprovalRequest): 'modal' | 'chip' {
  return request.risks.includes('destructive') || !approvedSeen.has(approvalKey(request)) ? 'modal' : 'chip';
}

function approvalKey({ serverId, name }: ApprovalRequest): string {
  return `${serverId}::${name}`;
}

/** A chip stands in its task's transcript, or in any transcript when it has no task. The new-task screen has none. */
function chipWouldBeSeen({ conversationId }: ApprovalRequest): boolean {
  const openTask = useChatStore.getState().activeConversationId;
  return openTask !== null && (conversationId ?? openTask) === openTask;
}
