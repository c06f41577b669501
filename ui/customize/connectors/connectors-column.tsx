import { useEffect, useState } from 'react';
import { Button, StateLine } from '#ui/kit';
import { useMcpStore } from '#ui/state';
import { ColumnBody, FilterField, NoRows } from '../parts/column';
import { matchesFilter } from '../parts/lists';
import { AddConnectorFlow } from './add-connector-flow';
import { ConnectorRow } from './connector-row';
import { GoogleOAuthPanel } from './google-oauth-panel';
import { ResourcePreview } from './resource-preview';

export function ConnectorsColumn() {
  const servers = useMcpStore((store) => store.servers);
  const { loadServers, closePreview } = useMcpStore.getState();
  const [filter, setFilter] = useState('');
  const [adding, setAdding] = useState(false);
  const [expandedId, setExpandedId] = useState<string>();
  useEffect(() => {
    void loadServers();
    return closePreview;
  }, [loadServers, closePreview]);

  const shown = servers.filter(({ name, id }) => matchesFilter(filter, name, id));
  const bar = (
    <>
      <FilterField noun="connector" count={servers.length} value={filter} onChange={setFilter} />
      <Button variant="secondary" title="Add a connector" onClick={() => setAdding(true)}>
        + Add
      </Button>
    </>
  );
  return (
    <ColumnBody bar={bar}>
      {servers.length === 0 && <NoConnectors />}
      {servers.length > 0 && shown.length === 0 && <StateLine fill>No connectors match this filter.</StateLine>}
      <ul className="stack" data-gap="0">
        {shown.map((server) => (
          <ConnectorRow
            key={server.id}
            server={server}
            expanded={server.id === expandedId}
            onExpand={(expand) => setExpandedId(expand ? server.id : undefined)}
          />
        ))}
      </ul>
      {servers.some(({ auth }) => auth === 'google-oauth') && <GoogleOAuthPanel onComplete={loadServers} />}
      {adding && <AddConnectorFlow onClose={() => setAdding(false)} />}
      <ResourcePreview />
    </ColumnBody>
  );
}

function NoConnectors() {
  const { loaded, listError, loadServers } = useMcpStore();
  if (!loaded && !listError) {
    return (
      <StateLine fill state="loading">
        Loading…
      </StateLine>
    );
  }
  return (
    <NoRows error={listError} onRetry={loadServers}>
      No connectors configured yet.
    </NoRows>
  );
}
