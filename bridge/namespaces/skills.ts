import { event, unbuiltRequest } from '../declare';
import type { SkillInput, SkillRecord } from '../records/skills';

export const skills = {
  list: unbuiltRequest<[], SkillRecord[]>('skills:list', 0),
  create: unbuiltRequest<[skill: SkillInput], SkillRecord>('skills:create', 1),
  update: unbuiltRequest<[id: string, skill: SkillInput], null>('skills:update', 2),
  delete: unbuiltRequest<[id: string], null>('skills:delete', 1),
  onChanged: event<SkillRecord[]>('skills:changed'),
};
