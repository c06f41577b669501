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
  if (!(await mayTakeName(script))) return { saved: false };
  const entry = await useWorkflowsStore.getState().saveWorkflow(script);
  if (!entry) {
    toast.error('Workflow save failed');
    return { saved: false, error: useWorkflowsStore.getState().libraryError ?? undefined };
  }
  toast.success(`Saved ${entry.name}`);
  if (useWorkflowDraft.getState() === script) setScript(workflowScaffold());
  return { saved: true };
}

/** The name is read anew: the validation on the screen may be that of an older text. */
async function mayTakeName(script: string): Promise<boolean> {
  const { validateWorkflow, refreshLibrary } = useWorkflowsStore.getState();
  const [validation] = await Promise.all([validateWorkflow(script), refreshLibrary()]);
  const name = validation.ok && validation.meta.name;
  const taken = useWorkflowsStore.getState().library.some((entry) => entry.origin === 'user' && entry.name === name);
  return !taken || confirmAction(`Replace the workflow "${name}"?`);
}
