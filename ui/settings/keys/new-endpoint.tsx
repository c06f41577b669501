/*
 * Offers two ways to set up an endpoint: one-click presets for local runtimes, and a form for an
 * endpoint typed by hand. Both go through a helper from ./endpoints and reload the parent's list
 * with refresh only when that helper gives a truthy result. The form keeps its fields in one draft
 * object, which is emptied after a successful add.
 */
import { type FormEvent, useState } from 'react';
import { Button, Card, Checkbox, TextField } from '#ui/kit';
import { useAction } from '../controls';
import { addEndpoint, applyLocalEndpointPreset, type CustomProviderEntry, LOCAL_ENDPOINT_PRESETS } from './endpoints';

/**
 * Serves both as the first draft and as the reset value, so it must never be mutated; change
 * builds a new object instead.
 */
const EMPTY: CustomProviderEntry = { id: '', label: '', baseURL: '', requiresKey: false };

export function LocalPresets({ refresh }: { refresh(): Promise<unknown> }) {
  const action = useAction();
  return (
    <Card className="stack">
      <span className="label">Local presets</span>
      <p className="hint">
        Ollama and LM Studio are built-in runtimes — a click fills their base URL only if you have not already set one.
        Unsloth Studio is added as a custom OpenAI-compatible endpoint. Existing edits are left alone.
      </p>
      <div className="inline wrap">
        {LOCAL_ENDPOINT_PRESETS.map((preset) => (
          <Button
            key={preset.id}
            variant="secondary"
            busy={action.isBusy(preset.id)}
            onClick={() => action.run(preset.id, async () => (await applyLocalEndpointPreset(preset)) && refresh())}
          >
            {preset.label}
          </Button>
        ))}
      </div>
    </Card>
  );
}

export function NewEndpointForm({ refresh }: { refresh(): Promise<unknown> }) {
  const [draft, setDraft] = useState(EMPTY);
  const action = useAction();
  // Merges into the draft of the current render, so a handler should put all its fields in one
  // patch. A second call in the same handler would start from the same old draft and drop the
  // first patch.
  const change = (patch: Partial<CustomProviderEntry>) => setDraft({ ...draft, ...patch });

  function add(event: FormEvent) {
    event.preventDefault();
    void action.run('add', async () => {
      // A falsy result ends here, so what was typed stays in the form for another try.
      if (!(await addEndpoint(draft))) return;
      // The form empties before the reload, so it does not wait for the list.
      setDraft(EMPTY);
      await refresh();
    });
  }

  return (
    <Card as="form" className="stack" data-gap="12" onSubmit={add}>
      <TextField label="Endpoint id" mono placeholder="gpu-box" value={draft.id} onChange={(id) => change({ id })} />
      <TextField
        label="Display label"
        placeholder="Basement GPU box"
        value={draft.label}
        onChange={(label) => change({ label })}
      />
      <TextField
        label="Base URL (OpenAI-compatible, ends in /v1)"
        mono
        placeholder="http://192.168.1.50:8000/v1"
        value={draft.baseURL}
        onChange={(baseURL) => change({ baseURL })}
      />
      <div className="inline wrap">
        <Checkbox
          label="Requires an API key"
          checked={draft.requiresKey}
          onChange={(requiresKey) => change({ requiresKey })}
        />
        <Button
          type="submit"
          variant="primary"
          className="push"
          {...action.button('add', Boolean(draft.id.trim() && draft.baseURL.trim()))}
        >
          Add endpoint
        </Button>
      </div>
    </Card>
  );
}
