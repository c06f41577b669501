/*
 * Lets the user pick an event, see its hooks, edit one and try it on a sample. The stored hooks
 * come from the shared store, while the editor's unsaved state is held here and handed to both the
 * editor and the test runner. Clicking a template, a tab, a row or "+ new" replaces that state
 * through one function, which also drops the last sample result. Typing in the editor changes the
 * state directly and leaves the result standing.
 */
import { Fragment, useState } from 'react';
import type { HookRecord } from '#bridge';
import { Button, Checkbox, ListRow, Segmented, SettingsSection } from '#ui/kit';
import { toast, useHooksStore } from '#ui/state';
import { ListState, SettingsPage } from '../controls';
import { editorFromHook, emptyEditor, HookEditor, type HookEditorState } from './editor';
import { EVENT_DESCRIPTIONS, EVENT_OPTIONS } from './events';
import styles from './hooks.module.css';
import { HookTemplatesGallery } from './templates';
import { HookTestRunner } from './test-runner';

/**
 * Printed in the introduction and used for nothing else here; adding a name does not give hook
 * bodies a new binding.
 */
const BINDINGS = ['event', 'conversationId', 'toolName', 'args', 'result', 'promptBody', 'cwd', 'log(...)'];

const INTRODUCTION = (
  <>
    Run JavaScript inside a sandboxed <code>vm</code> on lifecycle events. <code>preToolUse</code> hooks can{' '}
    <em>block</em> a tool call by throwing - the message is surfaced to the model. Bindings:{' '}
    {BINDINGS.map((name, index) => (
      <Fragment key={name}>
        {index > 0 && ', '}
        <code>{name}</code>
      </Fragment>
    ))}
    . The log entries of real runs go to the console, as <code>{'[hook <event>:<label>] <message>'}</code>.
  </>
);

export function HooksSettings() {
  const { hooks, loaded, load, update, clearLastTest } = useHooksStore();
  // The editor's event is also the one whose hooks are listed.
  const [editor, setEditor] = useState(() => emptyEditor('preToolUse'));
  const { event } = editor;
  // Derived on each render, so a hook that is created, deleted or moved to another event in the
  // store changes the list without further bookkeeping.
  const listed = hooks.filter((hook) => hook.event === event);

  // Replaces whatever the editor holds without asking, unsaved edits included. The result is
  // cleared because it belongs to the body that was open before.
  function open(next: HookEditorState) {
    setEditor(next);
    clearLastTest();
  }

  // Saves the flag at once, without the editor's Save. On failure the editor is left as it is and
  // a toast reports it.
  async function toggle({ id }: HookRecord, enabled: boolean) {
    if (!(await update(id, { enabled }))) return toast.error('update failed');
    // The updater form looks at the editor as it is after the await, since another hook may have
    // been opened meanwhile. Copying just the flag keeps unsaved text in the other fields, and
    // keeps a later Save from restoring the old flag.
    setEditor((held) => (held.hookId === id ? { ...held, enabled } : held));
  }

  // The count covers switched-off hooks as well: two enabled and one disabled hook for an event
  // show 3.
  const tabs = EVENT_OPTIONS.map((value) => ({
    value,
    title: EVENT_DESCRIPTIONS[value],
    label: (
      <>
        {value} <span className="caption">{hooks.filter((hook) => hook.event === value).length}</span>
      </>
    ),
  }));

  // The test runner is keyed by event, so a change of tab remounts it and its chosen sample starts
  // over; opening another hook of the same event keeps the choice.
  return (
    <SettingsPage title="Hooks" description={INTRODUCTION}>
      <HookTemplatesGallery activeEvent={event} onCreated={(hook) => open(editorFromHook(hook))} />
      <div className="stack" data-gap="12">
        <Segmented
          tablist
          tight
          className="wrap"
          label="Hook events"
          options={tabs}
          value={event}
          onChange={(next) => open(emptyEditor(next))}
        />
        <SettingsSection
          bare
          title={`Hooks (${listed.length})`}
          actions={
            <Button size="sm" variant="secondary" onClick={() => open(emptyEditor(event))}>
              + new
            </Button>
          }
        >
          <ListState
            load={load}
            loaded={loaded}
            empty={listed.length === 0}
            loadingText="Loading..."
            failureText="Could not load the hooks."
          >
            No hooks for this event yet.
          </ListState>
          {listed.length > 0 && (
            <ul className={styles.list} aria-label={`${event} hooks`}>
              {listed.map((hook) => (
                <li key={hook.id} className="inline" data-gap="6">
                  <Checkbox
                    aria-label={`enabled, ${hook.label}`}
                    title={hook.enabled ? 'enabled' : 'disabled'}
                    checked={hook.enabled}
                    onChange={(enabled) => toggle(hook, enabled)}
                  />
                  <ListRow
                    className="grow"
                    label={hook.label}
                    detail={`${hook.language} / ${hook.timeoutMs} ms`}
                    selected={hook.id === editor.hookId}
                    onClick={() => open(editorFromHook(hook))}
                  />
                </li>
              ))}
            </ul>
          )}
        </SettingsSection>
        <HookEditor editor={editor} onChange={setEditor} />
      </div>
      <HookTestRunner key={event} editor={editor} />
    </SettingsPage>
  );
}
