// The script outlives the editor and the menu, until it has been saved as it stands.

import { create } from 'zustand';
import { confirmAction } from '#ui/kit';
import { toast, useWorkflowsStore } from '#ui/state';
import { workflowScaffold } from './scripts';

export const useWorkflowDraft = create(() => workflowScaffold());

export function setScript(script: string): void {
  useWorkflowDraft.setState(script, true);
}

export async function restoreScaffold(): Promise<void> {
  const script = useWorkflowDraft.getState();
  const holdsWork = script.trim() !== '' && script !== workflowScaffold();
  if (!holdsWork || (await confirmAction('Replace the script with the scaffold?'))) setScript(workflowScaffold());
}

export async function saveScript(): Promise<{ saved: boolean; error?: string }> {
  const script = useWorkflowDraft.getState();
  const { validateWorkflow, refreshLibrary, saveWorkflow } = useWorkflowsStore.getState();
  // The name is read anew: the validation on the screen may be that of an older text.
  const [validation] = await Promise.all([validateWorkflow(script), refreshLibrary()]);
  const { library, libraryError } = useWorkflowsStore.getState();
  // Without the library nobody knows what the script would replace.
  if (libraryError) return failure();
  const name = validation.ok && validation.meta.name;
  const taken = library.some((entry) => entry.origin === 'user' && entry.name === name);
  if (taken && !(await confirmAction(`Replace the workflow "${name}"?`))) return { saved: false };

  const entry = await saveWorkflow(script);
  if (!entry) return failure();
  toast.success(`Saved ${entry.name}`);
  if (useWorkflowDraft.getState() === script) setScript(workflowScaffold());
  return { saved: true };
}

function failure() {
  toast.error('Workflow save failed');
  return { saved: false, error: useWorkflowsStore.getState().libraryError ?? undefined };
}
