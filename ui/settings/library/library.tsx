/*
 * Puts the library page together: the model choice, the collections, and the files of the active
 * collection. The parts do not pass data to each other but meet in the store: creating or
 * selecting a collection changes it, and the page redraws from there. The dropzone, the running
 * jobs and the document table appear only while a collection is active.
 */
import { type KeyboardEvent, useState } from 'react';
import { Button, SettingsSection, StateLine, TextField, takesKey } from '#ui/kit';
import { useRagStore } from '#ui/state';
import { ListState, SettingsPage, useAction } from '../controls';
import { CollectionList } from './collection-list';
import { DocumentTable } from './document-table';
import { EmbedderSelect } from './embedder-select';
import { IngestDropzone, RunningIngests } from './ingest';

const { loadCollections, createCollection } = useRagStore.getState();

export function LibraryView() {
  const isEmpty = useRagStore((store) => store.collections.length === 0);
  // Also used as the key of the document table, so another collection gets a fresh table with no
  // state carried over.
  const activeId = useRagStore((store) => store.activeCollectionId);
  // The list is empty both before loading and when there are no collections; this flag tells the
  // two apart.
  const loaded = useRagStore((store) => store.collectionsLoaded);

  return (
    <SettingsPage
      title="Library"
      description="Index local documents into collections. Embeddings, vectors, and search all run on-device — nothing leaves the machine."
    >
      <SettingsSection bare title="Embedding model">
        <EmbedderSelect label="Embedding model" describe={({ name }) => name} />
      </SettingsSection>
      <SettingsSection bare title="Collections">
        <NewCollection />
        <ListState
          load={loadCollections}
          loaded={loaded}
          empty={isEmpty}
          loadingText="Loading…"
          failureText="Could not load the collections."
        >
          <p>No collections yet.</p>
          <p>Create one above to start indexing your files.</p>
        </ListState>
        {!isEmpty && <CollectionList />}
        {!isEmpty && !activeId && <StateLine>Select a collection.</StateLine>}
      </SettingsSection>
      {activeId && (
        <div className="stack">
          <IngestDropzone collectionId={activeId} />
          <RunningIngests />
          <DocumentTable key={activeId} collectionId={activeId} />
        </div>
      )}
    </SettingsPage>
  );
}

/**
 * The trimmed name decides whether anything can be created, so "  " keeps the button disabled and
 * " Notes " creates "Notes".
 */
function NewCollection() {
  const [typed, setTyped] = useState('');
  const action = useAction();
  const name = typed.trim();

  function create() {
    // The disabled button does not stop the Enter key, so an empty name is caught here as well.
    if (!name) return;
    // The field is free for the next name at once. The request still uses the name held by this
    // render, which clearing does not change.
    setTyped('');
    void action.run(name, () => createCollection(name));
  }

  // The field is not inside a form, so Enter submits nothing by itself and is handled here.
  function createOnEnter(event: KeyboardEvent) {
    if (event.key === 'Enter' && takesKey(event)) create();
  }

  return (
    <div className="inline">
      <TextField
        className="grow"
        aria-label="New collection name"
        placeholder="New collection name…"
        value={typed}
        onChange={setTyped}
        onKeyDown={createOnEnter}
      />
      <Button variant="secondary" disabled={!name} onClick={create}>
        + Collection
      </Button>
    </div>
  );
}
