import { useRef, useState } from 'react';
import type { ApprovalRequest, ApprovalScope, Decision } from '#bridge';
import { request } from '../request';

/** Sends the user's decision, one at a time. The callbacks run only once the back end has acknowledged it. */
export function useApprovalResponse(
  approval: ApprovalRequest,
  onResolved: () => void,
  onAllowed?: (approval: ApprovalRequest) => void,
) {
  // A key and a click can both arrive before `pending` has been drawn.
  const inFlight = useRef(false);
  const [pending, setPending] = useState(false);
  const [error, setError] = useState<string | null>(null);

  async function respond(decision: Decision, scope: ApprovalScope): Promise<void> {
    if (inFlight.current) return;
    inFlight.current = true;
    setPending(true);
    setError(null);
    const answer = await request(window.api.tools.respondToApproval({ callId: approval.callId, decision, scope }));
    inFlight.current = false;
    setPending(false);
    if (!answer.success) return setError(answer.error || 'The decision was not acknowledged. Try again.');
    if (decision === 'allow') onAllowed?.(approval);
    onResolved();
  }

  return { respond, pending, error };
}
