import type { McpServerView } from '#bridge';
import { ensurePlaintextConsentIfNeeded } from '#ui/composer';
import { Badge, Button, classes, StatusDot } from '#ui/kit';
import { toast, useMcpStore } from '#ui/state';
import { PluginTag } from '../parts/labels';
import styles from './connectors.module.css';
import { authBadge, statusBadge } from './presentation';
import { ResourceList } from './resource-list';

interface ConnectorRowProps {
  server: McpServerView;
  expanded: boolean;
  onExpand(expanded: boolean): void;
}

export function ConnectorRow({ server, expanded, onExpand }: ConnectorRowProps) {
  const { id, name, status, authError, pluginId } = server;
  const consent = useMcpStore((store) => store.latestElicitation[id]);
  const { reconnect, reauthorize, loadInventory } = useMcpStore.getState();
  const { tone, label, detail } = statusBadge(server);
  const auth = authBadge(server);

  async function signInAgain() {
    // Without a keyring, the back end refuses to keep the tokens until the user has agreed.
    if (!(await ensurePlaintextConsentIfNeeded())) return;
    const answer = await reauthorize(id);
    if (answer.success) toast.success('Connector authorization completed');
    else toast.error(answer.error || 'Connector authorization failed');
  }

  function toggleResources() {
    onExpand(!expanded);
    if (!expanded) void loadInventory(id);
  }

  return (
    <li aria-label={name} className={styles.row}>
      <StatusDot tone={tone} pulse={status === 'connecting'} className={styles.dot} />
      <div className="stack" data-gap="2">
        <div className={classes('inline wrap', styles.line)}>
          <span className="truncate" title={name}>
            {name}
          </span>
          <Badge>{server.transport}</Badge>
          {auth && <Badge tone={auth.tone}>{auth.label}</Badge>}
          {pluginId && <PluginTag pluginId={pluginId} />}
        </div>
        <div className={classes('inline wrap', styles.line)}>
          <div className="caption break">
            <p>{detail && detail !== authError ? `${label} — ${detail}` : label}</p>
            {authError && (
              <p className="toned" data-tone="error">
                {authError}
              </p>
            )}
            {consent && <p>{`Consent: ${consent.status}${consent.domain ? ` (${consent.domain})` : ''}`}</p>}
          </div>
          <div className="inline wrap push" data-gap="0">
            {server.auth === 'oauth' && (
              <Button size="sm" disabled={server.authStatus === 'authorizing'} onClick={signInAgain}>
                Reauthorize
              </Button>
            )}
            <Button size="sm" disabled={status === 'connecting'} onClick={() => reconnect(id)}>
              Reconnect
            </Button>
            {status === 'connected' && (
              <Button size="sm" aria-expanded={expanded} onClick={toggleResources}>
                {expanded ? 'Hide' : 'Resources'}
              </Button>
            )}
          </div>
        </div>
        {expanded && <ResourceList serverId={id} />}
      </div>
    </li>
  );
}
