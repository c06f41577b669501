/*
 * Edits the settings of one model, makes it the default and tries it out. The shown values are the
 * defaults overlaid with what is stored for the id, and changes go back through `writeConfig`. The
 * prompt override alone keeps a local draft, which is written after a pause or on leaving the
 * field. A test sends a real message in a conversation of its own, which is deleted afterwards,
 * and reports the time both as a toast and beside the buttons.
 */
import { useRef, useState } from 'react';
import { errorMessage, type IpcResult, type ModelListEntry } from '#bridge';
import { Button, SettingsSection, Slider, TextArea } from '#ui/kit';
import { request, toast, useChatStore, useModelStore } from '#ui/state';
import {
  FieldGrid,
  NumberField,
  type Outcome,
  OutcomeLine,
  useAction,
  useSetting,
  useTest,
  wholeNumber,
} from '../controls';
import { DEFAULT_MODEL_CONFIG, writeConfig } from './model-config';

/** Each write rewrites the whole settings file and is logged, so a text is stored when the typing pauses. */
const TYPING_PAUSE_MS = 500;

/** The values of one model, and what can be done with it. */
export function ModelPanel({ model }: { model: ModelListEntry }) {
  const { id } = model;
  const [configs] = useSetting('modelConfig');
  // A model without an entry spreads `undefined`, which adds nothing, so it shows the plain
  // defaults. The `key` below remounts the fields for another id, so that a draft of one model
  // never appears under the next.
  const { temperature, topP, maxTokens, systemPromptOverride } = { ...DEFAULT_MODEL_CONFIG, ...configs[id] };
  return (
    <SettingsSection title={<span className="break">{model.name}</span>}>
      <div key={id} className="stack" data-gap="12">
        <FieldGrid>
          <Slider
            label={`Temperature (${temperature.toFixed(2)})`}
            {...{ min: 0, max: 2, step: 0.05 }}
            value={temperature}
            onChange={(temperature) => writeConfig(id, { temperature })}
          />
          <Slider
            label={`Top-p (${topP.toFixed(2)})`}
            {...{ min: 0, max: 1, step: 0.05 }}
            value={topP}
            onChange={(topP) => writeConfig(id, { topP })}
          />
        </FieldGrid>
        <NumberField<number | null>
          label="Max tokens (blank = model default)"
          placeholder="Unlimited"
          min={1}
          value={maxTokens}
          rule={(typed) => (typed === null ? null : wholeNumber(1)(typed))}
          onCommit={(maxTokens) => writeConfig(id, { maxTokens })}
        />
        <OverrideField
          stored={systemPromptOverride}
          onCommit={(text) => writeConfig(id, { systemPromptOverride: text })}
        />
      </div>
      <ModelActions model={model} />
    </SettingsSection>
  );
}

function OverrideField({ stored, onCommit }: { stored: string; onCommit(text: string): void }) {
  // `undefined` means that nothing is being typed and the stored text shows. An emptied field is a
  // draft too, which is why the value falls back with `??` and not `||`.
  const [draft, setDraft] = useState<string>();
  const pause = useRef(0);

  // Reached from the timer and from blur. Clearing the timer first keeps a blur within the pause
  // from being followed by a second write. A blur without a draft writes nothing.
  function commit(text: string | undefined) {
    clearTimeout(pause.current);
    if (text !== undefined) onCommit(text);
    setDraft(undefined);
  }

  function type(text: string) {
    setDraft(text);
    clearTimeout(pause.current);
    // Restarted by each change, so only the last text is written, 500 ms after it. The timer keeps
    // the `onCommit` of the render it was set in, and so the model that was typed for.
    pause.current = window.setTimeout(() => commit(text), TYPING_PAUSE_MS);
  }

  return (
    <TextArea
      label="System prompt override (blank = use Oskavel default)"
      placeholder="Replaces 'You are Oskavel, a helpful AI assistant...' when set."
      spellCheck={false}
      value={draft ?? stored}
      onChange={type}
      onBlur={() => commit(draft)}
    />
  );
}

function ModelActions({ model: { id, name } }: { model: ModelListEntry }) {
  const isDefault = useModelStore((state) => state.activeModel === id);
  const action = useAction();
  const test = useTest(action, () => testModel(id, name));

  async function setDefault() {
    // The success toast waits for the store to accept the model. A refusal is caught here and
    // shown with its own message.
    try {
      await useModelStore.getState().setActiveModel(id);
      toast.success(`${name} set as default`);
    } catch (error) {
      toast.error(errorMessage(error));
    }
  }

  return (
    <div className="inline wrap">
      <Button variant="secondary" disabled={isDefault} onClick={() => action.run('default', setDefault)}>
        Set as default
      </Button>
      <Button variant="secondary" busy={action.isBusy('test')} onClick={test.run}>
        {action.isBusy('test') ? 'Testing...' : 'Test model'}
      </Button>
      <OutcomeLine outcome={test.outcome} />
    </div>
  );
}

/**
 * Turns the result into the line beside the buttons. A failed turn is an ordinary outcome with
 * `ok: false`, not an exception.
 */
async function testModel(id: string, name: string): Promise<Outcome> {
  const result = await timeOneTurn(id);
  if (result.success) toast.success(`${name} responded in ${result.data} ms`);
  else toast.error(`Model test failed: ${result.error}`);
  return { ok: result.success, text: result.success ? `Responded in ${result.data} ms` : `Error: ${result.error}` };
}

/** Runs a turn in a throwaway task, and answers its milliseconds. */
async function timeOneTurn(model: string): Promise<IpcResult<number>> {
  const task = await request(window.api.conversation.create(model));
  // Without a conversation there is nothing to time or to delete, so the failure is passed on as
  // it is.
  if (!task.success) return task;
  const conversationId = task.data.id;
  const content = 'Respond with only the word PONG.';
  // The clock covers only the send. Creating and deleting the conversation do not count.
  const startedAt = performance.now();
  const turn = await request(window.api.chat.send({ conversationId, model, content, activeSkillIds: [] }));
  const elapsedMs = Math.round(performance.now() - startedAt);
  // Runs whether or not the turn succeeded, so a failed test leaves no conversation behind. The
  // result of the deletion is not looked at.
  await request(window.api.conversation.delete(conversationId));
  // The sidebar may have listed the task meanwhile.
  await useChatStore.getState().loadConversations();
  // A success swaps the turn's own data for the milliseconds, while a failure keeps its error.
  return turn.success ? { success: true, data: elapsedMs } : turn;
}
