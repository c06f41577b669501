import { useState } from 'react';
import { Badge, Banner, Button, Segmented, TextArea, useIsShown } from '#ui/kit';
import { request, toast, useMcpStore } from '#ui/state';
import { Flow } from '../parts/flow';
import { byCategory } from '../parts/lists';
import { Offer } from '../parts/offer';
import { CONNECTORS_CATALOG, type ConnectorCatalogEntry, configOf } from './catalog';
import { asPasteText, PLACEHOLDER_JSON, pastedConnector } from './pasted-connector';

const TABS = [
  { value: 'catalog', label: 'Catalog' },
  { value: 'json', label: 'JSON paste' },
] as const;

export function AddConnectorFlow({ onClose }: { onClose(): void }) {
  const [tab, setTab] = useState<'catalog' | 'json'>('catalog');
  // It may hold a token, so it ends with the dialog.
  const [text, setText] = useState(PLACEHOLDER_JSON);
  const [toFillIn, setToFillIn] = useState<string>();
  const [error, setError] = useState<string>();
  const [busy, setBusy] = useState(false);
  const isShown = useIsShown();

  function changeText(next: string) {
    setText(next);
    setError(undefined);
  }

  async function add(config: unknown, successText: string) {
    setBusy(true);
    const answer = await request(window.api.mcp.addServer(config));
    if (answer.success) {
      toast.success(successText);
      await useMcpStore.getState().loadServers();
      if (isShown()) onClose();
    } else if (tab === 'json' && isShown()) {
      setError(answer.error);
    } else {
      toast.error(`Failed to add connector: ${answer.error}`);
    }
    setBusy(false);
  }

  function addEntry(entry: ConnectorCatalogEntry) {
    if (!entry.toFillIn) return add(configOf(entry), `Added connector "${entry.name}"`);
    changeText(asPasteText(configOf(entry)));
    setToFillIn(entry.toFillIn);
    setTab('json');
  }

  function addPasted() {
    const pasted = pastedConnector(text);
    setError('error' in pasted ? pasted.error : undefined);
    if ('value' in pasted) void add(pasted.value, 'Connector added');
  }

  return (
    <Flow
      title="Add connector"
      navigation={
        <div className="inline">
          <Segmented tablist label="Way to add" options={TABS} value={tab} onChange={(next) => setTab(next)} />
        </div>
      }
      error={tab === 'json' ? error : undefined}
      onClose={onClose}
      footer={
        <>
          <Button variant="secondary" onClick={onClose}>
            Cancel
          </Button>
          {tab === 'json' && (
            <Button variant="primary" busy={busy} onClick={addPasted}>
              {busy ? 'Adding…' : 'Add connector'}
            </Button>
          )}
        </>
      }
    >
      {tab === 'catalog' ? (
        <Catalog busy={busy} onAdd={addEntry} />
      ) : (
        <>
          <p className="hint">
            Paste either a single connector object or the standard <code>.mcp.json</code> <code>mcpServers</code>{' '}
            wrapper with one entry. Hosted connectors use <code>streamable-http</code> with an HTTPS URL and optional{' '}
            <code>oauth</code>.
          </p>
          {toFillIn && <Banner>Fill in {toFillIn}, then press Add connector.</Banner>}
          <TextArea
            aria-label="Connector JSON"
            mono
            fill
            rows={8}
            autoFocus={toFillIn !== undefined}
            value={text}
            onChange={changeText}
          />
        </>
      )}
    </Flow>
  );
}

function Catalog({ busy, onAdd }: { busy: boolean; onAdd(entry: ConnectorCatalogEntry): void }) {
  const servers = useMcpStore((store) => store.servers);
  return byCategory(CONNECTORS_CATALOG, ({ category }) => category).map(([category, entries]) => (
    <section key={category} className="stack" data-gap="6">
      <h2 className="hint label">{category}</h2>
      {entries.map((entry) => {
        const installed = servers.some(({ id }) => id === entry.id);
        return (
          <Offer
            key={entry.id}
            name={entry.name}
            tags={<Badge>{entry.transport}</Badge>}
            description={entry.description}
            source={[entry.command, ...entry.args].join(' ')}
            button={
              <Button variant="secondary" disabled={busy || installed} onClick={() => onAdd(entry)}>
                {installed ? 'Installed' : 'Add'}
              </Button>
            }
          />
        );
      })}
    </section>
  ));
}
