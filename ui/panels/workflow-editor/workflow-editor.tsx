/*
 * Lets the user write a workflow script, check it and save it. The text lives in the draft store,
 * so typing, the scaffold button and the snippet all go through it and the text survives the
 * editor being closed. Each change leads to a validation after a short pause, while a dry run is
 * made only on request. Saving reads the draft from the store again and reports back whether it
 * was saved.
 */
import { useEffect, useState } from 'react';
import { Button, TextArea } from '#ui/kit';
import { useWorkflowsStore, type WorkflowValidation } from '#ui/state';
import { restoreScaffold, saveScript, setScript, useWorkflowDraft } from './draft';
import { AGENT_SNIPPET, type DryRun, dryRunWorkflowSource } from './scripts';
import { DryRunPanel, Registry } from './side-column';
import styles from './workflow-editor.module.css';

/**
 * Each change of the script starts this wait again, so quick typing leads to one validation at the
 * end, not one for each key.
 */
const VALIDATION_DELAY_MS = 300;

export function WorkflowEditor({ onSaved }: { onSaved(): void }) {
  const script = useWorkflowDraft();
  const validation = useValidation(script);
  const [saving, setSaving] = useState(false);
  const [saveError, setSaveError] = useState<string>();
  // Belongs to the text as it was when the button was clicked; later edits leave it as it is.
  const [dryRun, setDryRun] = useState<DryRun>();

  async function save(): Promise<void> {
    setSaving(true);
    // `saved` may be false without an error, when the user declines to replace a workflow of the
    // same name. The editor then stays open, and an earlier error is cleared.
    const { saved, error } = await saveScript();
    setSaving(false);
    setSaveError(error);
    if (saved) onSaved();
  }

  return (
    <>
      <header className={styles.header}>
        <div className="grow">
          <h2 className={styles.title}>New workflow</h2>
          <p role="status" className={`${styles.verdict} toned`} data-tone={validation?.ok ? 'success' : 'error'}>
            {validation && (validation.ok ? `meta: ${validation.meta.name || 'valid'}` : validation.error)}
          </p>
          {saveError && (
            <p role="alert" className={`${styles.verdict} toned`} data-tone="error">
              {saveError}
            </p>
          )}
        </div>
        <Button onClick={restoreScaffold}>Scaffold meta</Button>
        <Button variant="secondary" onClick={() => setDryRun(dryRunWorkflowSource(script))}>
          Dry run
        </Button>
        <Button variant="primary" busy={saving} disabled={validation?.ok === false} onClick={save}>
          {saving ? 'Saving' : 'Save'}
        </Button>
      </header>
      <div className={styles.columns}>
        <TextArea autoFocus mono aria-label="Workflow script" value={script} onChange={setScript} />
        <div className="stack" data-gap="16">
          <Registry onInsertAgent={() => setScript(script + AGENT_SNIPPET)} />
          <DryRunPanel result={dryRun} />
        </div>
      </div>
    </>
  );
}

/** The last answer. One that arrives after the text has changed again is dropped. */
function useValidation(script: string): WorkflowValidation | undefined {
  // Undefined until the first answer. After that the old verdict stays on the screen until the
  // next one arrives, so it does not flicker while typing.
  const [validation, setValidation] = useState<WorkflowValidation>();

  useEffect(() => {
    let current = true;
    const timer = setTimeout(async () => {
      const answer = await useWorkflowsStore.getState().validateWorkflow(script);
      if (current) setValidation(answer);
    }, VALIDATION_DELAY_MS);
    // Clearing the timer stops only a validation that has not begun. One already under way cannot
    // be called back, so the flag makes its answer be ignored.
    return () => {
      current = false;
      clearTimeout(timer);
    };
  }, [script]);

  return validation;
}
