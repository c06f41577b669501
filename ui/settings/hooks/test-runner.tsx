/*
 * Tries the hook body from the editor on a sample event and shows what it logged or threw. A run
 * sends the code, sample and timeout to the shared store, and the result card reads the outcome
 * from there instead of getting it as a prop. That is why code outside this component can clear
 * the card too. Every event needs at least one sample, since the first serves as the default.
 */
import { useState } from 'react';
import { Badge, Button, Card, classes, Pre, Select, SettingsSection } from '#ui/kit';
import { toast, useHooksStore } from '#ui/state';
import { useAction } from '../controls';
import type { HookEditorState } from './editor';
import { SAMPLE_PAYLOADS } from './events';
import styles from './hooks.module.css';

/** Runs the editor's body, saved or not, on a sample. */
export function HookTestRunner({ editor: { event, language, code, timeoutMs } }: { editor: HookEditorState }) {
  const samples = SAMPLE_PAYLOADS[event];
  const [sampleId, setSampleId] = useState<string>();
  // Before a choice is made, or if the chosen id is not among this event's samples, the first
  // sample is used.
  const { id, context } = samples.find((sample) => sample.id === sampleId) ?? samples[0];
  const action = useAction();

  // The toast is for a run that could not be carried out. A body that throws still yields a
  // result, which the card shows as BLOCKED.
  async function run() {
    if (!(await useHooksStore.getState().test({ code, event, context, timeoutMs }))) toast.error('test failed');
  }

  // The button needs the language js and a body that is not blank; for another language its title
  // says why.
  return (
    <SettingsSection bare title="Test runner" actions={<span className="caption">{timeoutMs} ms timeout</span>}>
      <div className="inline">
        <Select
          className="grow"
          aria-label="Sample"
          options={samples.map(({ id, label }) => ({ value: id, label }))}
          value={id}
          onChange={setSampleId}
        />
        <Button
          variant="secondary"
          title={language === 'js' ? undefined : 'test-run is JS-only'}
          onClick={() => action.run('test', run)}
          {...action.button('test', language === 'js' && code.trim() !== '')}
        >
          {action.anyBusy ? 'Running...' : 'Run sample'}
        </Button>
      </div>
      <Pre maxHeight={136}>{JSON.stringify(context, null, 2)}</Pre>
      <LastTest />
    </SettingsSection>
  );
}

function LastTest() {
  const lastTest = useHooksStore((store) => store.lastTest);
  const clear = useHooksStore((store) => store.clearLastTest);
  if (!lastTest) return null;
  const { thrown, logs } = lastTest.result;
  // Compared with undefined and not by truthiness, so an empty thrown text still counts as
  // blocked.
  const blocked = thrown !== undefined;
  // Lines logged before a throw are listed below the error, whereas the hint about missing output
  // is kept for runs that did not throw. The index can serve as key because the lines hold no
  // state of their own.
  return (
    <Card role="status" className="stack" data-gap="4">
      <div className="inline">
        <span className="label">result {lastTest.event}</span>
        <Badge tone={blocked ? 'error' : 'success'}>{blocked ? 'BLOCKED' : 'OK'}</Badge>
        <Button size="sm" className="push" onClick={clear}>
          clear
        </Button>
      </div>
      {blocked && <LogLine error>{`sandbox error: ${thrown}`}</LogLine>}
      {!blocked && logs.length === 0 && <p className="hint">(no log output)</p>}
      {logs.map(({ kind, message }, index) => (
        <LogLine key={index} error={kind === 'error'}>{`${kind === 'error' ? '!' : '>'} ${message}`}</LogLine>
      ))}
    </Card>
  );
}

function LogLine({ error, children }: { error: boolean; children: string }) {
  return (
    <p className={classes('mono break', styles.log, error && 'toned')} data-tone={error ? 'error' : undefined}>
      {children}
    </p>
  );
}
