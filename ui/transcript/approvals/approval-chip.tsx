import { type KeyboardEvent, type MouseEvent, useEffect, useRef } from 'react';
import type { ApprovalRequest, ApprovalScope, Decision, Fields } from '#bridge';
import { Badge, Banner, Button, Card, claimKey, classes, confirmAction, ToolArguments, takesKey } from '#ui/kit';
import { approvalDisplayName, approvalProviderLabel, RISK_COLOR, useApprovalResponse } from '#ui/state';
import styles from './approvals.module.css';
import { shortArgPreview } from './preview';

/** Less than this hides only the chip's margin and padding. */
const HIDDEN_EDGE_PX = 20;

interface InlineApprovalChipProps {
  request: ApprovalRequest;
  /** Takes the focus, but only when nothing else has it. */
  autoFocus: boolean;
  onResolved(): void;
}

export function approvalAnnouncement(request: ApprovalRequest): string {
  return `Approval needed: ${approvalDisplayName(request)}`;
}

export function InlineApprovalChip({ request, autoFocus, onResolved }: InlineApprovalChipProps) {
  const chip = useRef<HTMLDivElement>(null);
  const { respond, pending, error } = useApprovalResponse(request, onResolved);

  useEffect(() => {
    if (autoFocus && document.activeElement === document.body) chip.current?.focus({ preventScroll: true });
  }, [autoFocus]);

  function decide(decision: Decision, scope: ApprovalScope): void {
    // The buttons are about to be disabled. With the focus on the page, the next Escape would stop the turn.
    chip.current?.focus({ preventScroll: true });
    void respond(decision, scope);
  }

  function allowIfSeen(): void {
    if (chip.current && !broughtIntoView(chip.current)) decide('allow', 'once');
  }

  async function allowAlwaysIfConfirmed(): Promise<void> {
    if (!chip.current || broughtIntoView(chip.current)) return;
    const confirmed = await confirmAction(`Always allow "${request.name}" in this workspace without asking again?`);
    if (confirmed) decide('allow', 'workspace');
  }

  // The next chip takes this one's focus and place, so neither a held key nor a double click may answer twice.
  function handleKey(event: KeyboardEvent): void {
    if (!takesKey(event) || event.ctrlKey || event.altKey || event.metaKey) return;
    if (event.key === '1') allowIfSeen();
    else if (event.key === '2' || event.key === 'Escape') decide('deny', 'once');
    else if (event.key === '3') void allowAlwaysIfConfirmed();
    else return;
    claimKey(event);
  }

  const deciding = (decision: Decision, scope: ApprovalScope) => ({
    disabled: pending,
    onClick: (click: MouseEvent) => click.detail < 2 && decide(decision, scope),
  });

  return (
    <Card
      ref={chip}
      className={classes('stack', styles.chip)}
      tone="warning"
      role="group"
      aria-label={approvalAnnouncement(request)}
      tabIndex={0}
      data-call-id={request.callId}
      onKeyDown={handleKey}
    >
      {error && <Banner tone="error">{error}</Banner>}
      <div className="inline wrap">
        <span className="break">
          <span className="label">{approvalProviderLabel(request)}</span> <span className="hint">/</span>{' '}
          <code>{approvalDisplayName(request)}</code>
        </span>
        {request.risks?.map((risk) => (
          <Badge key={risk} tone={RISK_COLOR[risk]} variant={RISK_COLOR[risk] ? undefined : 'outline'}>
            {risk}
          </Badge>
        ))}
      </div>
      <Arguments args={request.args} />
      <div className="inline wrap">
        <Button variant="primary" size="sm" {...deciding('allow', 'once')}>
          <kbd>1</kbd>Approve
        </Button>
        <Button variant="secondary" size="sm" {...deciding('deny', 'once')}>
          <kbd>2</kbd>Deny
        </Button>
        <Button
          variant="secondary"
          size="sm"
          title="Always allow this tool in this workspace"
          {...deciding('allow', 'workspace')}
        >
          <kbd>3</kbd>Always
        </Button>
        <span className="caption push">Inline approval</span>
      </div>
    </Card>
  );
}

/** A chip has the focus even while the user reads far above it. A key then shows it, and only the next one allows. */
function broughtIntoView(chip: HTMLElement): boolean {
  const before = chip.getBoundingClientRect().top;
  chip.scrollIntoView({ block: 'nearest' });
  return Math.abs(chip.getBoundingClientRect().top - before) > HIDDEN_EDGE_PX;
}

/** Nothing of what is approved stays unseen: the preview wraps when it is all, and else all follows it. */
function Arguments({ args }: { args: Fields }) {
  const { text, isWhole } = shortArgPreview(args);
  return (
    <>
      {text && <code className={classes(styles.preview, isWhole ? 'break' : 'truncate')}>{text}</code>}
      {!isWhole && <ToolArguments args={args} />}
    </>
  );
}
