/*
 * Shows the retrieval settings and stores each change as it is made. `RagSettings` loads the
 * settings once, fills the gaps in the stored record from `DEFAULTS`, and mounts the form only
 * when there is data. The form keeps its own copy of the record, and each control writes through
 * one `save`, which shows the new value at once and takes it back if the write fails.
 */
import { useState } from 'react';
import { DEFAULT_EMBEDDER_ID, type EmbedderCatalogEntry, isRecord } from '#bridge';
import { Select, SettingsSection } from '#ui/kit';
import {
  changeSettingsKey,
  LoadFailure,
  NumberRow,
  SettingsPage,
  SwitchRow,
  useLoaded,
  wholeNumber,
} from '../controls';
import { EmbedderSelect } from './embedder-select';

const DEFAULTS = {
  enabled: true,
  defaultEmbedderId: DEFAULT_EMBEDDER_ID as string,
  autoRagInConversations: true,
  chunkSize: 800,
  chunkOverlap: 100,
  lexK: 30,
  vecK: 30,
  fusedTopN: 8,
  rerankMode: 'off',
  multiQueryRewrite: false,
  citationRequired: false,
};

/**
 * Taken from the defaults, so a new setting needs only an entry there. The cast on the embedder id
 * widens it to `string`, so other ids fit the type too.
 */
type RagRecord = typeof DEFAULTS;
/**
 * The names of the fields whose type fits `Value`: `FieldOf<boolean>` allows `citationRequired`
 * but not `chunkSize`, so a row cannot be bound to a field of the wrong kind.
 */
type FieldOf<Value> = { [Name in keyof RagRecord]: RagRecord[Name] extends Value ? Name : never }[keyof RagRecord];

const RERANK_MODES = [
  { value: 'off', label: 'Off (fastest)' },
  { value: 'local-cross-encoder', label: 'Local cross-encoder (slow, highest quality)' },
  { value: 'llm', label: 'LLM as reranker (uses active model)' },
];

const loadSettings = () => window.api.settings.get();
/**
 * Stored fields win over the defaults. Spreading `false` adds nothing, so a value that is no
 * record gives the plain defaults.
 */
const withDefaults = (stored: unknown): RagRecord => ({ ...DEFAULTS, ...(isRecord(stored) && stored) });

export function RagSettings() {
  const loaded = useLoaded(loadSettings);
  return (
    <SettingsPage
      title="RAG"
      description="Local retrieval over your indexed documents. All embeddings and search run on-device."
    >
      <LoadFailure of={loaded} />
      {loaded.data && <RagForm stored={withDefaults(loaded.data.rag)} />}
    </SettingsPage>
  );
}

function RagForm({ stored }: { stored: RagRecord }) {
  // `stored` only seeds the state. A later change of the prop does not reset what the form shows.
  const [record, setRecord] = useState(stored);

  async function save<Name extends keyof RagRecord>(name: Name, value: RagRecord[Name]) {
    const before = record[name];
    if (value === before) return;
    setRecord((shown) => ({ ...shown, [name]: value }));
    // Built on the value handed in at the time of the write, not on `record`, so fields changed
    // elsewhere are kept.
    const change = (current: unknown) => ({ ...withDefaults(current), [name]: value });
    if (await changeSettingsKey('rag', change, 'Could not save settings')) return;
    // Goes back only while the failed value is still shown. If 900 fails after 1000 has been
    // entered, 1000 stays.
    setRecord((shown) => (shown[name] === value ? { ...shown, [name]: before } : shown));
  }

  const number = (name: FieldOf<number>, min: number, max: number) => ({
    min,
    max,
    value: record[name],
    // A blank entry gives `undefined` instead of a number. Fractions are cut off before the range
    // applies, so 800.7 is judged as 800.
    rule: (typed: number | null) => (typed === null ? undefined : wholeNumber(min, max)(Math.trunc(typed))),
    onCommit: (value: number) => save(name, value),
  });
  const toggle = (name: FieldOf<boolean>) => ({ checked: record[name], onChange: (on: boolean) => save(name, on) });

  return (
    <>
      <SettingsSection bare title="Embeddings model">
        <EmbedderSelect label="Embeddings model" describe={withSize} onChoose={(id) => save('defaultEmbedderId', id)} />
      </SettingsSection>
      <SettingsSection title="Chunking">
        <NumberRow label="Chunk size (chars)" {...number('chunkSize', 200, 2000)} />
        <NumberRow label="Overlap (chars)" {...number('chunkOverlap', 0, 400)} />
      </SettingsSection>
      <SettingsSection title="Retrieval">
        <NumberRow label="Lex top-K" {...number('lexK', 0, 100)} />
        <NumberRow label="Vec top-K" {...number('vecK', 0, 100)} />
        <NumberRow label="Fused top-N" {...number('fusedTopN', 1, 50)} />
      </SettingsSection>
      <SettingsSection bare title="Rerank">
        <Select
          aria-label="Rerank"
          options={RERANK_MODES}
          value={record.rerankMode}
          onChange={(mode) => save('rerankMode', mode)}
        />
      </SettingsSection>
      <SettingsSection>
        <SwitchRow
          label="Multi-query rewrite"
          hint="Planner rewrites your query into 2–3 phrasings; results unioned via RRF."
          {...toggle('multiQueryRewrite')}
        />
        <SwitchRow
          label="Auto-RAG in conversations"
          hint="When on, every chat turn in a conversation with attached collections runs retrieval automatically."
          {...toggle('autoRagInConversations')}
        />
        <SwitchRow
          label="Citation required"
          hint="Model is instructed to refuse if no source supports a claim."
          {...toggle('citationRequired')}
        />
      </SettingsSection>
    </>
  );
}

/**
 * Counts a megabyte as 1024 × 1024 bytes, so 134,217,728 bytes read as 128 MB.
 */
function withSize({ name, approxBytes }: EmbedderCatalogEntry): string {
  return `${name} — ${Math.round(approxBytes / 1024 / 1024)} MB`;
}
