import { create } from 'zustand';
import type { SkillInput, SkillRecord } from '#bridge';
import { toggled } from './lists';
import { request, requestOrToast } from './request';
import { toast } from './toasts';

interface SkillsStore {
  skills: SkillRecord[];
  /** Why the last load failed. The list stays as it was. */
  error: string | null;
  /** Switched on for the next messages, in the order they were switched on. */
  activeSkillIds: string[];
  loadSkills(): Promise<void>;
  setSkillsFromEvent(skills: SkillRecord[]): void;
  toggleSkill(id: string): void;
  /** Both answer whether the skill was saved, so that a form can stay open when it was not. */
  createSkill(input: SkillInput): Promise<boolean>;
  updateSkill(id: string, input: SkillInput): Promise<boolean>;
  deleteSkill(id: string): Promise<void>;
}

export const useSkillsStore = create<SkillsStore>((set, get) => ({
  skills: [],
  error: null,
  activeSkillIds: [],

  async loadSkills() {
    const answer = await request(window.api.skills.list());
    set(answer.success ? { skills: answer.data, error: null } : { error: answer.error });
  },

  setSkillsFromEvent: (skills) =>
    set({
      skills,
      error: null,
      activeSkillIds: get().activeSkillIds.filter((id) => skills.some((skill) => skill.id === id)),
    }),

  toggleSkill: (id) => set({ activeSkillIds: toggled(get().activeSkillIds, id) }),

  async createSkill(input) {
    const { success } = await requestOrToast(window.api.skills.create(input), 'Failed to create skill');
    if (success) toast.success(`Skill "${input.name}" created`);
    await get().loadSkills();
    return success;
  },

  async updateSkill(id, input) {
    const { success } = await requestOrToast(window.api.skills.update(id, input), 'Failed to save skill');
    await get().loadSkills();
    return success;
  },

  async deleteSkill(id) {
    const name = get().skills.find((skill) => skill.id === id)?.name ?? 'Skill';
    const { success } = await requestOrToast(window.api.skills.delete(id), 'Failed to delete skill');
    if (success) toast.success(`Skill "${name}" deleted`);
    set({ activeSkillIds: get().activeSkillIds.filter((active) => active !== id) });
    await get().loadSkills();
  },
}));
