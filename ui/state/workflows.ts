/*
 * Keeps the workflow library and the runs seen so far in one zustand store. The actions send their
 * question through `request` and turn the answer into state or a return value, while a run enters
 * the list through `applyProgress`, which folds each event into that run's view. Listing, starting
 * and saving share `libraryError`; a validation error goes back to the caller instead.
 */
import { create } from 'zustand';
import type { SavedWorkflow, WorkflowLibraryEntry, WorkflowMeta, WorkflowProgressEvent } from '#bridge';
import { request } from './request';
import { foldProgress, unseenRun, type WorkflowRunView } from './workflow-runs';

export type WorkflowValidation = { ok: true; meta: WorkflowMeta } | { ok: false; error: string };

interface WorkflowsStore {
  /** The run that was seen last comes first. */
  runs: WorkflowRunView[];
  library: WorkflowLibraryEntry[];
  libraryLoading: boolean;
  /** The last failure of listing, starting or saving. The store shows none itself. */
  libraryError: string | null;
  refreshLibrary(): Promise<void>;
  /** Answers the id of the run. */
  runWorkflow(name: string, args?: unknown): Promise<string | null>;
  saveWorkflow(script: string): Promise<SavedWorkflow | null>;
  validateWorkflow(script: string): Promise<WorkflowValidation>;
  /** Needs every event for as long as the window lives: a run whose end is missed stays "running". */
  applyProgress(event: WorkflowProgressEvent): void;
  stopRun(runId: string): Promise<void>;
}

export const useWorkflowsStore = create<WorkflowsStore>((set, get) => {
  // Goes up by one with each event, even one that changes nothing. It lives outside the state, so
  // counting alone wakes no subscriber.
  let eventCount = 0;

  function fail(libraryError: string): null {
    set({ libraryError });
    return null;
  }

  return {
    runs: [],
    library: [],
    libraryLoading: false,
    libraryError: null,

    async refreshLibrary() {
      set({ libraryLoading: true, libraryError: null });
      const answer = await request(window.api.workflows.list());
      if (answer.success) set({ libraryLoading: false, library: answer.data.library });
      else set({ libraryLoading: false, libraryError: answer.error || 'workflows:list failed' });
    },

    async runWorkflow(name, args) {
      const answer = await request(window.api.workflows.run({ name, args }));
      return answer.success ? answer.data.runId : fail(answer.error || 'workflow run failed');
    },

    async saveWorkflow(script) {
      const answer = await request(window.api.workflows.save({ script }));
      if (!answer.success) return fail(answer.error || 'workflow save failed');
      // The reload also clears `libraryError`. If it fails, the error is stored, but the caller
      // still gets the saved workflow.
      await get().refreshLibrary();
      return answer.data;
    },

    async validateWorkflow(script) {
      const answer = await request(window.api.workflows.validate({ script }));
      return answer.success
        ? { ok: true, meta: answer.data }
        : { ok: false, error: answer.error || 'validation failed' };
    },

    applyProgress(event) {
      const { runs } = get();
      const known = runs.find(({ runId }) => runId === event.runId);
      const next = foldProgress(known ?? unseenRun(event.runId), event, eventCount++);
      // The same object back means nothing changed, so nothing is set. A known run keeps its place
      // and a new one goes in front: with [A, B], an event of C gives [C, A, B], and a later one
      // of B leaves that order.
      if (next !== known) set({ runs: known ? runs.with(runs.indexOf(known), next) : [next, ...runs] });
    },

    async stopRun(runId) {
      await request(window.api.workflows.stop(runId));
      // Events may arrive during the wait, so the runs are read afresh below, and one that has
      // ended meanwhile keeps its own status.
      const isStopped = (run: WorkflowRunView) => run.runId === runId && run.status === 'running';
      set({ runs: get().runs.map((run) => (isStopped(run) ? { ...run, status: 'aborted' } : run)) });
    },
  };
});
