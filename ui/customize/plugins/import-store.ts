/*
 * Scans for skill bundles, installs them as plugins and ejects single skills, keeping the scan
 * result in a store that outlives the components reading it. Each action sends a request through
 * `window.api.ccImport`, turns the answer into a toast and updates the state. A successful install
 * starts a new scan, so `discovered` follows what was installed.
 */
import { create } from 'zustand';
import type { CcEjectResult, CcImportResult, CcPluginBundle, IpcResult } from '#bridge';
import { counted } from '#ui/kit';
import { request, requestOrToast, toast } from '#ui/state';

/** The skill bundles on the user's disk. Every outcome shows as a toast. */
interface CcImportStore {
  /** Null until a scan has succeeded. */
  discovered: CcPluginBundle[] | null;
  loading: boolean;
  /** The source paths of the imports that are running. */
  pendingByPath: Record<string, boolean>;
  /** The extra folders count for this one scan. */
  refresh(extraRoots?: string[]): Promise<void>;
  pickExtraRootAndRefresh(): Promise<void>;
  install(sourcePath: string, overwrite?: boolean): Promise<IpcResult<CcImportResult>>;
  ejectSkill(pluginId: string, skillSlug: string): Promise<IpcResult<CcEjectResult>>;
}

export const useCcImportStore = create<CcImportStore>((set, get) => ({
  discovered: null,
  loading: false,
  pendingByPath: {},

  async refresh(extraRoots) {
    set({ loading: true });
    const answer = await requestOrToast(window.api.ccImport.discover({ extraRoots }), 'Skill discovery failed');
    // After a failure the spread adds nothing, so the list from the last successful scan stays.
    set({ loading: false, ...(answer.success && { discovered: answer.data }) });
  },

  async pickExtraRootAndRefresh() {
    const picked = await requestOrToast(window.api.ccImport.pickExtraRoot(), 'Could not open directory picker');
    // A successful answer without a path starts no scan.
    if (picked.success && picked.data) await get().refresh([picked.data]);
  },

  async install(sourcePath, overwrite) {
    // `set` merges only the top level, so the record is copied whole. Reading it through `get()`
    // at each call keeps the flags of other installs that began or ended meanwhile.
    const markPending = (pending: boolean) => set({ pendingByPath: { ...get().pendingByPath, [sourcePath]: pending } });
    markPending(true);
    // Plain `request` is used because an already imported bundle gets an info toast, not an error.
    const answer = await request(window.api.ccImport.install({ sourcePath, ...(overwrite && { overwrite }) }));
    markPending(false);
    if (answer.success) {
      const { pluginId, skillsImported } = answer.data;
      toast.success(`Imported "${pluginId}" with ${counted(skillsImported.length, 'skill')}`);
      void get().refresh();
    } else if (answer.bundleSkippedReason === 'already-installed') {
      toast.info('Already imported — use "Re-sync" to overwrite.');
    } else {
      toast.error(`Import failed: ${answer.error}`);
    }
    return answer;
  },

  async ejectSkill(pluginId, skillSlug) {
    const answer = await requestOrToast(window.api.ccImport.eject({ pluginId, skillSlug }), 'Eject failed');
    if (answer.success) toast.success(`Ejected as user skill "${answer.data.userSkillSlug}"`);
    return answer;
  },
}));
