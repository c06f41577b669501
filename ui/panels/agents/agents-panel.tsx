/*
 * Shows the agent identities of a conversation, with what each was granted, refused and has spent,
 * and lets the user revoke one. The orchestration setting is checked first: while it is off, the
 * list isn't mounted and requests nothing. Otherwise the last answer of the bridge is the whole
 * state, and cards, error line and empty state are derived from it. A successful revocation
 * fetches the list again instead of editing it locally.
 */
import { Bot } from 'lucide-react';
import { useCallback, useEffect, useState } from 'react';
import type { AgentIdentity, IpcResult } from '#bridge';
import { Badge, Button, Card, confirmAction, StateLine, spentPercent, type Tone } from '#ui/kit';
import { request, requestOrToast, toast, useSettingsStore } from '#ui/state';
import type { BodyProps } from '../tool-panel/bodies';
import { BodyHeader, BodyScroller } from '../tool-panel/body';
import styles from './agents.module.css';

/**
 * A full Record, so a new identity status fails to compile until it is given a tone here.
 */
const STATUS_TONE: Record<AgentIdentity['status'], Tone> = { pending: 'warning', active: 'accent', revoked: 'muted' };

export function AgentsPanel({ taskId }: BodyProps) {
  const enabled = useSettingsStore(({ settings }) => settings.orchestrationEnabled);
  if (enabled) return <Identities taskId={taskId} />;
  return (
    <StateLine fill icon={Bot}>
      Orchestration is off. Enable it in <code>Settings → Orchestration</code> to give sub-agents their own identities
      with tool grants and budgets. This panel then lists each agent, what it was granted, and its spend — with a
      revoke/kill switch.
    </StateLine>
  );
}

function Identities({ taskId }: BodyProps) {
  // The raw answer is kept instead of a list plus an error, so success and failure can't both be
  // set at once.
  const [answer, setAnswer] = useState<IpcResult<AgentIdentity[]>>();
  // Empty for a failed request as well, which is why the render tests for failure before it looks
  // at the length.
  const identities = answer?.success ? answer.data : [];
  const refresh = useCallback(async () => {
    // Without a task nothing is asked, and the answer keeps its value.
    if (taskId) setAnswer(await request(window.api.agents.list(taskId)));
  }, [taskId]);
  useEffect(() => void refresh(), [refresh]);

  // The request goes out only after the user confirms, and a failed call returns before the
  // success toast. The reload comes last, because the card's status and its revoke button depend
  // on the fresh data.
  async function revoke(id: string): Promise<void> {
    const question = 'Revoke this agent identity? Its in-flight run is aborted and it can use no tools.';
    if (!(await confirmAction(question))) return;
    if (!(await requestOrToast(window.api.agents.revoke(id), 'Revoke failed')).success) return;
    toast.success('Identity revoked');
    await refresh();
  }

  return (
    <>
      <BodyHeader>
        <h2 className="label grow">Agents</h2>
        <Button onClick={refresh}>Refresh</Button>
      </BodyHeader>
      {answer?.success === false ? (
        <StateLine fill state="error" onRetry={refresh}>
          {answer.error}
        </StateLine>
      ) : identities.length === 0 ? (
        <StateLine fill icon={Bot}>
          No agent identities yet this conversation. Run a strategy (fan-out, critique) or a multi-agent turn and its
          agents appear here.
        </StateLine>
      ) : (
        <BodyScroller>
          {identities.map((identity) => (
            <IdentityCard key={identity.id} identity={identity} onRevoke={() => revoke(identity.id)} />
          ))}
        </BodyScroller>
      )}
    </>
  );
}

/**
 * The revoke button goes away once the status is 'revoked', but the card is still drawn with its
 * grants and spend.
 */
function IdentityCard({ identity, onRevoke }: { identity: AgentIdentity; onRevoke(): void }) {
  const { label, status, agentType, scopeKind, requestedTools, grantedTools } = identity;
  // The refused tools are worked out here: requested [read, write, shell] with granted [read]
  // leaves write and shell. A tool granted without being requested shows up among the grants
  // alone.
  const refused = requestedTools.filter((tool) => !grantedTools.includes(tool));
  return (
    <Card as="article" className="stack break" data-gap="4">
      <div className="inline">
        <h3 className="mono grow truncate" title={label}>
          {label}
        </h3>
        <Badge tone={STATUS_TONE[status]} className={styles.status}>
          {status}
        </Badge>
      </div>
      <p className="hint">
        {agentType} · scope {scopeKind}
      </p>
      {grantedTools.length > 0 && (
        <p className="hint">
          granted: <code>{grantedTools.join(', ')}</code>
        </p>
      )}
      {refused.length > 0 && (
        <p className="hint toned" data-tone="error">
          refused: <code>{refused.join(', ')}</code>
        </p>
      )}
      <div className="inline wrap">
        <p className="hint">{spendText(identity)}</p>
        {status !== 'revoked' && (
          <Button variant="danger" size="sm" className="push" onClick={onRevoke}>
            Revoke / kill
          </Button>
        )}
      </div>
    </Card>
  );
}

/** "spend: 12,400 tok (41% of 30,000) · 95s". */
function spendText({ tokensSpent, tokensCeiling, wallMsSpent }: AgentIdentity): string {
  // A null percentage leaves out the whole bracket, ceiling included. Zero percent still prints,
  // hence the strict comparison with null.
  const percent = spentPercent(tokensSpent, tokensCeiling);
  const share = percent === null ? '' : ` (${percent}% of ${tokensCeiling.toLocaleString()})`;
  // The time stays in seconds however long the run: 95,400 ms gives "95s".
  return `spend: ${tokensSpent.toLocaleString()} tok${share} · ${Math.round(wallMsSpent / 1000)}s`;
}
