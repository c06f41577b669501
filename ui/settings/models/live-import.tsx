/*
 * Fetches the ids that a provider serves at the moment and imports some or all of them as custom
 * models. `LiveImport` owns the choice of provider and the loaded ids, and makes sure the two
 * belong together. `LiveIds` filters those ids and sends the wanted ones, then reloads the model
 * store.
 */
import { Search } from 'lucide-react';
import { useRef, useState } from 'react';
import { Button, Card, type Option, Select, TextField } from '#ui/kit';
import { request, toast } from '#ui/state';
import { useAction } from '../controls';
import { reloadModels } from './custom-models';
import { LongList } from './long-list';
import styles from './models.module.css';

export function LiveImport({ providers }: { providers: Option[] }) {
  const [provider, setProvider] = useState('ollama');
  const [liveIds, setLiveIds] = useState<string[]>([]);
  // Holds the latest choice for `load`, whose own `provider` stays the one of the render in which
  // it was clicked. Whoever sets the state must set this too.
  const chosen = useRef(provider);
  const action = useAction();
  // Busy is tracked per provider, so while one is loading another can be chosen and loaded.
  const loading = action.isBusy(provider);

  function choose(id: string) {
    chosen.current = id;
    setProvider(id);
    // The ids belong to the former provider and would otherwise be offered for import under the
    // new one.
    setLiveIds([]);
  }

  async function load() {
    // Hides the old list while loading and after a failure. This also unmounts `LiveIds`, so each
    // load starts with an empty filter.
    setLiveIds([]);
    const answer = await request(window.api.model.listLive(provider));
    // These ids would be imported under the provider that has been chosen meanwhile.
    if (chosen.current !== provider) return;
    if (!answer.success) return toast.error(`Live model list failed: ${answer.error}`);
    // Only a warning: the empty list is still stored, and `LiveIds` stays hidden.
    if (answer.data.length === 0) toast.warning(`${provider} returned no models`);
    setLiveIds(answer.data);
  }

  return (
    <Card className="stack" data-gap="12">
      <div className={`inline ${styles.importChoice}`}>
        <Select
          className="grow"
          label="Import from /v1/models:"
          options={providers}
          value={provider}
          onChange={choose}
        />
        <Button variant="secondary" busy={loading} onClick={() => action.run(provider, load)}>
          {loading ? 'Loading...' : 'Load live models'}
        </Button>
      </div>
      {liveIds.length > 0 && <LiveIds provider={provider} ids={liveIds} />}
      <p className="hint">
        Pulls the provider's live model list with your stored key (local runtimes need no key). Imported models land in
        Custom models with conservative capability flags (tools, vision, and reasoning off) until you explicitly enable
        documented capabilities.
      </p>
    </Card>
  );
}

function LiveIds({ provider, ids }: { provider: string; ids: string[] }) {
  const [filter, setFilter] = useState('');
  const action = useAction();
  const query = filter.trim().toLowerCase();
  // Ignores case on both sides, so `LOCAL` finds `local-1`. A blank filter matches every id.
  const shown = ids.filter((id) => id.toLowerCase().includes(query));

  // Takes the visible ids or a single one. Both go under the same key, and all the import buttons
  // follow `anyBusy`, so a second import cannot be started from here while one runs.
  const importIds = (wanted: string[]) =>
    action.send('import', {
      request: () => window.api.model.importLive(provider, wanted),
      failure: 'Failed to import models',
      // There is no fixed success text because the message depends on the counts. When nothing was
      // imported, the skipped ones are reported as already present.
      async after({ imported, skipped }) {
        await reloadModels();
        if (imported > 0) toast.success(`Imported ${imported} model(s) from ${provider}`);
        else toast.info(`${skipped} model(s) were already present`);
      },
    });

  return (
    <>
      <div className="inline">
        <TextField
          className="grow"
          type="search"
          icon={Search}
          aria-label="Filter model ids"
          placeholder="Filter model ids"
          value={filter}
          onChange={setFilter}
        />
        <span className="hint">
          {shown.length} of {ids.length}
        </span>
        <Button
          variant="secondary"
          busy={action.anyBusy}
          disabled={shown.length === 0}
          onClick={() => importIds(shown)}
        >
          {action.anyBusy ? 'Importing...' : 'Import all visible'}
        </Button>
      </div>
      <LongList aria-label="Live models" items={shown} idOf={String} rowHeight={28}>
        {(id) => (
          <div className="inline">
            <span className="mono grow truncate" title={id}>
              {id}
            </span>
            <Button size="sm" aria-label={`Add, ${id}`} disabled={action.anyBusy} onClick={() => importIds([id])}>
              Add
            </Button>
          </div>
        )}
      </LongList>
    </>
  );
}
