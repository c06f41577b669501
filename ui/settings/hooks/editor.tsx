/*
 * Edits one hook in a form whose state belongs to the parent: each input passes a complete new
 * state to `onChange`. The presence of `hookId` decides between creating and updating, and whether
 * Delete is shown. After a create or a delete the editor hands up a fresh state itself, which
 * turns the form from one mode into the other.
 */
import { DEFAULT_HOOK_TIMEOUT_MS, type HookEvent, type HookRecord } from '#bridge';
import { Button, Card, Checkbox, Slider, TextArea, TextField } from '#ui/kit';
import { toast, useHooksStore } from '#ui/state';
import { NumberField, type NumberRule, useAction, wholeNumber } from '../controls';
import { EVENT_DESCRIPTIONS, STARTER_TEMPLATE } from './events';
import styles from './hooks.module.css';

export interface HookEditorState extends Pick<HookRecord, 'event' | 'label' | 'language' | 'timeoutMs' | 'enabled'> {
  /** Absent until the hook is created. */
  hookId?: string;
  /**
   * Goes by the name `command` in the stored record; `editorFromHook` and `save` translate between
   * the two.
   */
  code: string;
}

/**
 * The body starts from the event's template, so a new hook lacks only its label before it can be
 * saved.
 */
export function emptyEditor(event: HookEvent): HookEditorState {
  return {
    event,
    label: '',
    code: STARTER_TEMPLATE[event],
    language: 'js',
    timeoutMs: DEFAULT_HOOK_TIMEOUT_MS,
    enabled: true,
  };
}

export function editorFromHook({
  id,
  event,
  label,
  command,
  language,
  timeoutMs,
  enabled,
}: HookRecord): HookEditorState {
  return { hookId: id, event, label, code: command, language, timeoutMs, enabled };
}

/**
 * Limits of the number field. The slider covers just 500 to 30,000 in steps of 500, but both write
 * the same `timeoutMs`.
 */
const TIMEOUT_MS = { min: 100, max: 60_000 };
/**
 * An empty entry is falsy, so the default takes its place before the range is checked.
 */
const timeoutRule: NumberRule = (typed) =>
  wholeNumber(TIMEOUT_MS.min, TIMEOUT_MS.max)(typed || DEFAULT_HOOK_TIMEOUT_MS);

export function HookEditor({ editor, onChange }: { editor: HookEditorState; onChange(editor: HookEditorState): void }) {
  const { hookId, event, label, code, language, timeoutMs, enabled } = editor;
  // Read without subscribing, since only the actions are used here.
  const store = useHooksStore.getState();
  const action = useAction();
  // Builds on the state of the current render, so values that change together belong in one patch.
  const change = (patch: Partial<HookEditorState>) => onChange({ ...editor, ...patch });

  // The store reports failure through a falsy result, so each call is checked before its success
  // message.
  async function save() {
    if (!label.trim()) return toast.error('label required');
    if (!code.trim()) return toast.error('code required');
    // `enabled` is left out because a create does not take it; an update adds it.
    const fields = { event, label: label.trim(), command: code, language, timeoutMs };
    if (hookId) {
      const saved = await store.update(hookId, { ...fields, enabled });
      return saved ? toast.success('saved') : toast.error('update failed');
    }

    const hook = await store.create(fields);
    if (!hook) return toast.error('create failed');
    toast.success('created');
    // Every hook is created enabled.
    const switchedOff = !enabled && (await store.update(hook.id, { enabled }));
    if (!enabled && !switchedOff) toast.error('update failed');
    // The new id switches the form to updating, so a second save does not create another hook.
    // `enabled` shows what was stored: if the box was off but the follow-up update failed,
    // `switchedOff` is false and the box goes back to on.
    onChange(editorFromHook({ ...hook, enabled: !switchedOff }));
  }

  async function remove(id: string) {
    if (!(await store.remove(id))) return toast.error('delete failed');
    toast.success('deleted');
    // Keeps the event but drops the id; otherwise the next save would try to update the deleted
    // hook.
    onChange(emptyEditor(event));
  }

  // Event and language are not editable here: a new hook gets 'js', and an existing one keeps the
  // language it was stored with.
  return (
    <Card className="stack" data-gap="12">
      <p className="hint">{EVENT_DESCRIPTIONS[event]}</p>
      <TextField label="Label" placeholder="block-rm-rf" value={label} onChange={(text) => change({ label: text })} />
      <div className={`inline ${styles.timeout}`} data-gap="12">
        <NumberField
          label="Timeout (ms)"
          width={96}
          {...TIMEOUT_MS}
          rule={timeoutRule}
          value={timeoutMs}
          onCommit={(ms) => change({ timeoutMs: ms })}
        />
        <div className={`inline grow ${styles.slider}`} data-gap="12">
          <Slider
            className="grow"
            aria-label="Timeout slider"
            min={500}
            max={30_000}
            step={500}
            value={timeoutMs}
            onChange={(ms) => change({ timeoutMs: ms })}
          />
          <span className="hint">{timeoutMs}</span>
        </div>
      </div>
      {language === 'shell' && (
        <p className="hint toned" data-tone="warning">
          Legacy shell hook (pre-C2). Edits keep the shell runtime; new hooks use the JS sandbox.
        </p>
      )}
      <TextArea
        className={styles.body}
        label="Body (JS)"
        mono
        value={code}
        onChange={(text) => change({ code: text })}
      />
      <div className="inline">
        <Button variant="primary" onClick={() => action.run('save', save)} {...action.button('save')}>
          {action.isBusy('save') ? 'Saving...' : hookId ? 'Save' : 'Create'}
        </Button>
        {hookId && (
          <Button
            variant="danger"
            onClick={() => action.run('delete', () => remove(hookId), `Delete hook "${label}"?`)}
            {...action.button('delete')}
          >
            Delete
          </Button>
        )}
        <Checkbox className="push" label="enabled" checked={enabled} onChange={(on) => change({ enabled: on })} />
      </div>
    </Card>
  );
}
