/*
 * Collects the values of a custom model in one draft and sends them as a new model. A preset
 * replaces the whole draft, while each field merges only its own change into it, so a preset can
 * be picked first and adjusted afterwards. Adding sends the trimmed draft, then empties the form
 * and reloads the shared model list.
 */
import { useState } from 'react';
import type { CustomModelInput } from '#bridge';
import { Button, Card, Checkbox, type Option, Select, TextField } from '#ui/kit';
import { FieldGrid, NumberField, useAction, wholeNumber } from '../controls';
import { reloadModels } from './custom-models';
import styles from './models.module.css';

/**
 * Every field is required, so the controls never see `undefined`. The form sends no `apiModelId`;
 * the tests show an id such as `ollama:qwen3-max` being listed with the API id `qwen3-max`.
 */
type Draft = Required<Omit<CustomModelInput, 'apiModelId'>>;

const MIN_CONTEXT_WINDOW = 1024;

/**
 * Besides being the start and the reset value, this gives the context window its fallback: a blank
 * or 0 entry becomes 65,536 before the minimum is applied.
 */
const EMPTY_DRAFT: Draft = {
  id: '',
  name: '',
  provider: 'deepseek',
  contextWindow: 65_536,
  supportsTools: false,
  supportsVision: false,
};

/**
 * Presets have tools on, unlike the empty draft. Vision stays off unless the last argument turns
 * it on.
 */
function preset(id: string, name: string, provider: string, contextWindow: number, supportsVision = false): Draft {
  return { id, name, provider, contextWindow, supportsTools: true, supportsVision };
}

/** Each replaces the built-in model of its id, so it carries that model's window. */
const PRESET_TEMPLATES = [
  preset('deepseek-v4-pro', 'DeepSeek V4 Pro', 'deepseek', 1_000_000),
  preset('deepseek-v4-flash', 'DeepSeek V4 Flash', 'deepseek', 1_000_000),
  preset('gemma-3-27b-it', 'Gemma 3 27B', 'google', 131_072, true),
  preset('qwen3-coder-plus', 'Qwen3 Coder Plus', 'dashscope', 1_000_000),
];

export function AddModelForm({ providers }: { providers: Option[] }) {
  const [draft, setDraft] = useState(EMPTY_DRAFT);
  const action = useAction();
  // Merges into the latest draft rather than the one of this render, so two edits in a row do not
  // undo each other.
  const edit = (change: Partial<Draft>) => setDraft((before) => ({ ...before, ...change }));
  // The draft keeps the text as typed, and only these copies are trimmed. They also decide whether
  // the button is enabled, so a name of nothing but spaces cannot be added.
  const [id, name] = [draft.id.trim(), draft.name.trim()];

  const add = () =>
    action.send('add', {
      // The trimmed `id` and `name` must come after the spread, or the raw text would be sent.
      request: () => window.api.model.addCustom({ ...draft, id, name }),
      failure: 'Failed to add model',
      success: `${name} added`,
      after() {
        // The reset also puts the provider and the capabilities back. It comes before the reload,
        // so the form does not wait for the list.
        setDraft(EMPTY_DRAFT);
        return reloadModels();
      },
    });

  return (
    <Card className="stack" data-gap="12">
      <div className="inline wrap" data-gap="6">
        <span className="hint">Quick presets:</span>
        {PRESET_TEMPLATES.map((template) => (
          <Button
            key={template.id}
            size="sm"
            variant="secondary"
            aria-label={`${template.name}, quick preset`}
            onClick={() => setDraft(template)}
          >
            {template.name}
          </Button>
        ))}
      </div>
      <Select label="Provider" options={providers} value={draft.provider} onChange={(provider) => edit({ provider })} />
      <FieldGrid>
        <TextField
          mono
          label="Model id"
          placeholder="deepseek-v4-pro"
          value={draft.id}
          onChange={(id) => edit({ id })}
        />
        <TextField
          label="Display name"
          placeholder="DeepSeek V4 Pro"
          value={draft.name}
          onChange={(name) => edit({ name })}
        />
        <NumberField
          label="Context window"
          min={MIN_CONTEXT_WINDOW}
          step={1024}
          value={draft.contextWindow}
          rule={(typed) => wholeNumber(MIN_CONTEXT_WINDOW)(typed || EMPTY_DRAFT.contextWindow)}
          onCommit={(contextWindow) => edit({ contextWindow })}
        />
        <fieldset className={styles.capabilities}>
          <legend className="label">Capabilities</legend>
          <div className="inline" data-gap="16">
            <Checkbox
              label="Tools"
              checked={draft.supportsTools}
              onChange={(supportsTools) => edit({ supportsTools })}
            />
            <Checkbox
              label="Vision"
              checked={draft.supportsVision}
              onChange={(supportsVision) => edit({ supportsVision })}
            />
          </div>
        </fieldset>
      </FieldGrid>
      <div>
        <Button variant="primary" busy={action.anyBusy} disabled={!id || !name} onClick={add}>
          Add model
        </Button>
      </div>
    </Card>
  );
}
