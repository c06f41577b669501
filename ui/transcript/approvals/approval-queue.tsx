/*
 * Shows the waiting approvals that concern one task as chips, and announces them to screen readers
 * from a hidden live region. A resolved chip dismisses its request from the shared store, which
 * takes away chip and announcement together.
 */
import type { Ref } from 'react';
import { useInlineApprovalsStore } from '#ui/state';
import { approvalAnnouncement, InlineApprovalChip } from './approval-chip';

/** The chips of one task, and those that belong to none. `ref` is their parent. */
export function InlineApprovalQueue({ conversationId, ref }: { conversationId: string; ref: Ref<HTMLDivElement> }) {
  const queue = useInlineApprovalsStore((approvals) => approvals.queue);
  const dismiss = useInlineApprovalsStore((approvals) => approvals.dismiss);
  // A request without a conversation id borrows the one shown here, so it passes the filter in any
  // task.
  const requests = queue.filter((request) => (request.conversationId ?? conversationId) === conversationId);
  return (
    <>
      <div ref={ref}>
        {requests.map((request, index) => (
          <InlineApprovalChip
            key={request.callId}
            request={request}
            autoFocus={index === 0}
            onResolved={() => dismiss(request.callId)}
          />
        ))}
      </div>
      <div className="visually-hidden" aria-live="assertive">
        {requests.map((request) => (
          <p key={request.callId}>{approvalAnnouncement(request)}</p>
        ))}
      </div>
    </>
  );
}
