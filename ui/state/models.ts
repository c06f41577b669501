import { create } from 'zustand';
import { DEFAULT_APP_SETTINGS, type ModelListEntry } from '#bridge';
import { request } from './request';

/** Both actions reject with a message, which their caller shows. */
interface ModelStore {
  models: ModelListEntry[];
  /** The model that new tasks start with. */
  activeModel: string;
  loadModels(): Promise<void>;
  setActiveModel(id: string): Promise<void>;
}

export const useModelStore = create<ModelStore>((set) => {
  let writes = Promise.resolve();

  return {
    models: [],
    activeModel: DEFAULT_APP_SETTINGS.defaultModel,

    async loadModels() {
      await writes;
      const [list, active] = await Promise.all([
        request(window.api.model.list()),
        request(window.api.model.getActive()),
      ]);
      if (!list.success) throw new Error(list.error || 'Could not load models.');
      if (!active.success) throw new Error(active.error || 'Could not load the selected model.');
      set({ models: list.data, activeModel: active.data });
    },

    setActiveModel(id) {
      const write = writes.then(async () => {
        const answer = await request(window.api.model.setActive(id));
        if (!answer.success) throw new Error(answer.error || 'Could not save the selected model.');
        set({ activeModel: id });
      });
      // A refusal is this caller's alone: later writes still run.
      writes = write.catch(() => {});
      return write;
    },
  };
});
