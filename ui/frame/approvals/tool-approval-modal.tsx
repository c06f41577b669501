/*
 * Shows the request at the head of the dialog queue and sends back the user's answer with the
 * chosen scope. `dismiss` takes the request out of the queue by its `callId`, and the next one
 * then moves up. Whatever closes the dialog counts as a denial, so no request is put away
 * unanswered.
 */
import { useId, useState } from 'react';
import type { ApprovalRequest, ApprovalScope, ToolRisk } from '#bridge';
import { Badge, Banner, Button, classes, Dialog, Select, ToolArguments } from '#ui/kit';
import {
  approvalDisplayName,
  approvalProviderLabel,
  RISK_COLOR,
  useApprovalResponse,
  useInlineApprovalsStore,
} from '#ui/state';
import { AskingTask } from './asking-task';
import { useHasteGuard } from './haste';
import { rememberAllowed } from './routing';
import styles from './tool-approval-modal.module.css';

/**
 * A risk without an entry here is shown by its raw name.
 */
const RISK_LABEL: Partial<Record<ToolRisk, string>> = {
  read: 'Read',
  write: 'Write',
  network: 'Network',
  destructive: 'Destructive',
  secret: 'Secret access',
};

/** Shows the requests of the dialog queue one after the other, each in a fresh dialog. */
export function ApprovalDialogHost() {
  const request = useInlineApprovalsStore((approvals) => approvals.modalQueue[0]);
  // The key gives each request its own state, so "Always" chosen for one call is not preselected
  // for the next. An empty queue shows nothing.
  return request && <ToolApprovalModal key={request.callId} request={request} />;
}

function ToolApprovalModal({ request }: { request: ApprovalRequest }) {
  const [scope, setScope] = useState<ApprovalScope>('once');
  const scopeId = useId();
  const dismiss = () => useInlineApprovalsStore.getState().dismiss(request.callId);
  // `rememberAllowed` notes the tool as `serverId::name`. Later requests for it may then appear as
  // a chip in the transcript, unless they are destructive.
  const { respond, pending, error } = useApprovalResponse(request, dismiss, rememberAllowed);
  // Carries the scope too: with "This workspace" selected, closing the dialog denies for the
  // workspace and not just once.
  const deny = () => respond('deny', scope);
  useHasteGuard();

  // A click on the backdrop does not close, because closing would deny. The focus starts on Deny,
  // so a stray Enter cannot allow. The conversation scope is disabled for a request that belongs
  // to no conversation.
  return (
    <Dialog
      title="Allow this action?"
      layer="decision"
      onClose={deny}
      closeOnBackdrop={false}
      stretchFooter
      footer={
        <>
          <Button variant="secondary" size="lg" autoFocus disabled={pending} onClick={deny}>
            Deny
          </Button>
          <Button variant="primary" size="lg" disabled={pending} onClick={() => respond('allow', scope)}>
            Allow
          </Button>
        </>
      }
    >
      <AskingTask id={request.conversationId} className={classes('hint truncate', styles.task)} />
      {error && <Banner tone="error">{error}</Banner>}
      <Tool request={request} />
      <ToolArguments args={request.args} />
      <div className="inline wrap">
        <label className="hint" htmlFor={scopeId}>
          Decision scope:
        </label>
        <Select<ApprovalScope>
          id={scopeId}
          value={scope}
          onChange={setScope}
          options={[
            { value: 'once', label: 'Just this once' },
            { value: 'conversation', label: 'This conversation', disabled: !request.conversationId },
            { value: 'workspace', label: 'This workspace' },
            { value: 'always', label: 'Always (every workspace)' },
          ]}
        />
        <span className="caption push">Waiting for your decision</span>
      </div>
    </Dialog>
  );
}

function Tool({ request }: { request: ApprovalRequest }) {
  // The badge shows only the first letter of this label and is hidden from screen readers, as the
  // full label follows.
  const provider = approvalProviderLabel(request);
  return (
    <>
      <div className="inline">
        <Badge variant="active" square="sm" aria-hidden>
          {provider.charAt(0)}
        </Badge>
        <span className="break">
          <span className="label">{provider}</span> <span className="hint">/</span>{' '}
          <code>{approvalDisplayName(request)}</code>
        </span>
      </div>
      {request.risks.length > 0 && (
        <div className="inline wrap">
          {request.risks.map((risk) => (
            <Badge key={risk} tone={RISK_COLOR[risk]} variant={RISK_COLOR[risk] ? undefined : 'outline'}>
              {RISK_LABEL[risk] ?? risk}
            </Badge>
          ))}
        </div>
      )}
    </>
  );
}
