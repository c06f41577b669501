/*
 * Shows the active model on a button and opens a searchable list to switch it. The outer component
 * holds what must outlive a restart of the list, namely the filter and the running selection,
 * while the list keeps its own search text and load error. A pick goes back up to `choose`, which
 * either sets the model or asks the caller for a key. Whether a provider is usable comes from the
 * provider store, which the list refreshes when it mounts.
 */
import { Search } from 'lucide-react';
import { useEffect, useRef, useState } from 'react';
import type { ModelListEntry } from '#bridge';
import { Button, MenuRow, MenuSeparator, PopoverMenu, StateLine, TextField, useMenu } from '#ui/kit';
import { canUseProvider, toast, useChatStore, useModelStore, useProvidersStore, useUiStore } from '#ui/state';
import styles from './model-dropdown.module.css';

interface ModelDropdownProps {
  /** A model was picked whose provider has no key yet. */
  onRequestKey(providerId: string, modelId: string): void;
}

export function ModelDropdown({ onRequestKey }: ModelDropdownProps) {
  const menu = useMenu('top-start');
  const activeModel = useChatStore((state) => state.activeModel);
  // Falls back to the id while the models are not loaded, or when the active one is not among
  // them.
  const name = useModelStore((state) => state.models.find(({ id }) => id === activeModel)?.name) ?? activeModel;
  const requests = useUiStore((state) => state.modelMenuRequest);
  // Starts with the current value, so a request made before this component mounted does not open
  // the menu.
  const [handledRequests, setHandledRequests] = useState(requests);
  const [readyOnly, setReadyOnly] = useState(false);
  const [selecting, setSelecting] = useState(false);

  // Compares during rendering instead of in an effect. The handled value has to be stored in the
  // same step, or each render would ask for the menu again.
  if (requests !== handledRequests) {
    setHandledRequests(requests);
    menu.open();
  }

  async function choose({ id, provider }: ModelListEntry): Promise<void> {
    // Reads the store at the moment of the pick, so a key added since the last render counts.
    if (useProvidersStore.getState().canUse(provider)) {
      // Disables the rows until the model is set, so that a second pick cannot overtake the first.
      setSelecting(true);
      await useChatStore.getState().setModel(id);
      setSelecting(false);
    } else if (provider) onRequestKey(provider, id);
    else toast.error('This model has no configured provider.');
    // Reached by all three outcomes, also when a key is requested or the model has no provider.
    // The focus returns to the button because the row that held it goes away with the menu.
    menu.close();
    menu.button.ref.current?.focus();
  }

  // The list is keyed by the request value, so a new request mounts a fresh list with its search
  // cleared. The filter survives, since it lives out here.
  return (
    <>
      <Button {...menu.button} size="sm" caret="down" title="Switch model" aria-label={`Model: ${name}`}>
        <span className={`truncate ${styles.name}`}>{name}</span>
      </Button>
      <PopoverMenu {...menu.popover} role="dialog" ariaLabel="Models" width={360} className={styles.popover}>
        {/* A request for the menu while it is open starts the search again. */}
        <ModelList
          key={requests}
          {...{ activeModel, readyOnly, selecting }}
          onFilter={setReadyOnly}
          onChoose={choose}
          onSettings={menu.closeAnd(() => useUiStore.getState().openSettings('models'))}
        />
      </PopoverMenu>
    </>
  );
}

interface ModelListProps {
  activeModel: string;
  readyOnly: boolean;
  selecting: boolean;
  onFilter(readyOnly: boolean): void;
  onChoose(model: ModelListEntry): void;
  onSettings(): void;
}

function ModelList({ activeModel, readyOnly, selecting, onFilter, onChoose, onSettings }: ModelListProps) {
  const models = useModelStore((state) => state.models);
  const { providers, loaded, byId } = useProvidersStore();
  const [query, setQuery] = useState('');
  const [error, setError] = useState('');
  const rows = useRef<HTMLDivElement>(null);

  // Both loads run on each mount, so reopening with a new request also fetches fresh data. Only a
  // failure to load the models is shown in the list.
  useEffect(() => {
    void useProvidersStore.getState().refresh();
    useModelStore
      .getState()
      .loadModels()
      .catch((failure) => setError(String(failure)));
  }, []);

  // Runs after every change that can move or reveal the checked row. "nearest" scrolls no further
  // than needed, and a list without the active model is left alone.
  useEffect(() => {
    rows.current?.querySelector('[aria-checked="true"]')?.scrollIntoView({ block: 'nearest' });
  }, [activeModel, models, readyOnly, query]);

  const isReady = ({ provider }: ModelListEntry) => canUseProvider(providers, provider);
  // Absent parts count as blank in the joined text, so a model without a provider can still be
  // found by name or id. A query of " OPENAI " is trimmed and lowered to "openai", and matches
  // through the provider id even if the model's name lacks it.
  const matches = models.filter(({ name, id, provider }) =>
    [name, id, provider, byId(provider)?.label].join(' ').toLowerCase().includes(query.trim().toLowerCase()),
  );
  // Usable models come first, and each half keeps the store's order. With A needing a key and B
  // ready, the list is B, A, or just B under the filter. The count on the filter button is the
  // length of this result.
  const listed = [...matches.filter(isReady), ...matches.filter((model) => !readyOnly && !isReady(model))];

  return (
    <>
      <TextField
        icon={Search}
        aria-label="Search models"
        placeholder="Search models or providers"
        autoFocus
        value={query}
        onChange={setQuery}
      />
      <Button size="sm" plain className={styles.filter} aria-pressed={readyOnly} onClick={() => onFilter(!readyOnly)}>
        {readyOnly ? 'Ready to use only' : 'All models'} · {listed.length}
      </Button>
      {error && <StateLine state="error">{error}</StateLine>}
      {!loaded && <StateLine state="loading">Checking provider setup…</StateLine>}
      <div role="status">
        {listed.length === 0 && <StateLine>{models.length ? 'No matching models.' : 'No models loaded.'}</StateLine>}
      </div>
      <div role="menu" aria-label="Models" className={styles.menu}>
        <div ref={rows} className={styles.rows}>
          {listed.map((model) => (
            <ModelRow
              key={model.id}
              model={model}
              selected={model.id === activeModel}
              disabled={!loaded || selecting}
              onSelect={() => onChoose(model)}
            />
          ))}
        </div>
        <MenuSeparator />
        <MenuRow label="Model settings" onSelect={onSettings} />
      </div>
    </>
  );
}

function ModelRow({
  model,
  ...row
}: {
  model: ModelListEntry;
  selected: boolean;
  disabled: boolean;
  onSelect(): void;
}) {
  const { loaded, byId, canUse } = useProvidersStore();
  const provider = byId(model.provider);
  const providerName = provider?.label || model.provider || 'No provider';
  // Stays false until the providers are loaded, so a row says "Checking" rather than asking for a
  // key that may already exist.
  const needsKey = loaded && !canUse(model.provider);
  // Only shown for a usable provider. One with an optional key reads "No key needed" even if a key
  // is stored.
  const readiness = provider?.keyOptional ? 'No key needed' : 'Key stored';
  const status = needsKey ? 'Add key' : loaded ? readiness : 'Checking';

  return (
    <MenuRow
      {...row}
      role="menuitemradio"
      data-model-id={model.id}
      title={[model.name, model.id, providerName].join('\n')}
      label={model.name}
      detail={providerName}
      status={
        <span className={styles.status} data-tone={needsKey ? 'warning' : 'muted'}>
          {status}
        </span>
      }
    />
  );
}
