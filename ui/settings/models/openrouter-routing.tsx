/*
 * Edits the routing settings for OpenRouter: one sort order and three lists typed as lines of
 * text. Each control reads and writes its own setting through useSetting, and all are disabled
 * while no OpenRouter key is stored. Typing in a list stays in a local draft until the field loses
 * focus; then the text is cleaned into a list and stored.
 */
import { type ComponentProps, useEffect, useState } from 'react';
import { Select, SettingsSection, TextArea } from '#ui/kit';
import { useProvidersStore } from '#ui/state';
import { FieldGrid, useSetting } from '../controls';

const SORTS = [
  { value: 'default', label: 'default (OpenRouter chooses)' },
  { value: 'price', label: 'price' },
  { value: 'latency', label: 'latency' },
  { value: 'throughput', label: 'throughput' },
] as const;

export function OpenRouterRoutingSettings() {
  // The selector returns a plain boolean, so this subscription causes a render only when the
  // answer flips.
  const disabled = useProvidersStore((state) => !state.hasKey('openrouter'));
  const [sort, setSort] = useSetting('openrouterProviderSort');

  // The key check above depends on the providers store, which may not have been filled yet when
  // this section mounts. An already loaded store is left as it is.
  useEffect(() => {
    const { loaded, refresh } = useProvidersStore.getState();
    if (!loaded) void refresh();
  }, []);

  return (
    <SettingsSection
      title="OpenRouter routing"
      description={
        <>
          Optional fallbacks and provider prefs on OpenRouter calls only. Direct providers (DeepSeek, Anthropic, …) are
          unchanged. Disabled until an OpenRouter key is stored. When a key is present, the model picker includes{' '}
          <code>openrouter/auto</code>. Auto may stick to one upstream model for the session; prompt cache can miss
          across swaps.
        </>
      }
    >
      <div className="stack" data-gap="12">
        {disabled && (
          <p className="hint toned" data-tone="warning">
            Add an OpenRouter key on the API Keys tab to edit routing.
          </p>
        )}
        <FieldGrid>
          <LinesField
            setting="openrouterFallbacks"
            label="Fallback model ids (one per line)"
            placeholder={'openai/gpt-4o-mini\ngoogle/gemini-flash-1.5'}
            rows={3}
            disabled={disabled}
          />
          <Select label="Provider sort" options={SORTS} value={sort} onChange={setSort} disabled={disabled} />
          <LinesField
            setting="openrouterProviderOrder"
            label="Provider order (optional, one slug per line)"
            placeholder={'Anthropic\nOpenAI'}
            rows={2}
            disabled={disabled}
          />
          <LinesField
            setting="openrouterProviderIgnore"
            label="Ignore providers (optional, one slug per line)"
            placeholder="Azure"
            rows={2}
            disabled={disabled}
          />
        </FieldGrid>
      </div>
    </SettingsSection>
  );
}

/**
 * The setting is limited to names whose value is a list of strings; everything else goes on to the
 * TextArea.
 */
interface LinesFieldProps extends ComponentProps<typeof TextArea> {
  setting: 'openrouterFallbacks' | 'openrouterProviderOrder' | 'openrouterProviderIgnore';
}

/** A list with one item on each line, stored when the field is left. */
function LinesField({ setting, ...field }: LinesFieldProps) {
  const [list, store] = useSetting(setting);
  const [draft, setDraft] = useState<string>();
  // An undefined draft means that nothing is being edited, so the stored list shows. An empty
  // draft is a real edit: with || instead of ??, clearing the field would bring the old text back.
  const text = draft ?? list.join('\n');

  // Leaving the field without an edit stores the same list again. Dropping the draft makes the
  // field show the cleaned list instead of the raw text.
  function commit() {
    store(linesToList(text));
    setDraft(undefined);
  }

  // The spread comes last, so a value, onChange or onBlur passed by a caller would replace the
  // ones set here.
  return <TextArea mono value={text} onChange={setDraft} onBlur={commit} {...field} />;
}

/**
 * Lines are trimmed before the Set compares them, so "a" and " a " count as one, and the filter
 * then drops the blank one. The order of first appearance is kept, which matters for the provider
 * order: "b\n a\n\nb " becomes ["b", "a"].
 */
function linesToList(text: string): string[] {
  return [...new Set(text.split('\n').map((line) => line.trim()))].filter(Boolean);
}
