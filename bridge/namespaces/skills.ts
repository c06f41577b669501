/*
 * Lists, creates, changes and deletes skills.
 */
import { event, request } from '../declare';
import type { SkillInput, SkillRecord } from '../records/skills';

/**
 * update takes a whole SkillInput, not a partial patch, and answers null.
 */
export const skills = {
  list: request<[], SkillRecord[]>('skills:list', 0),
  create: request<[skill: SkillInput], SkillRecord>('skills:create', 1),
  update: request<[id: string, skill: SkillInput], null>('skills:update', 2),
  delete: request<[id: string], null>('skills:delete', 1),
  onChanged: event<SkillRecord[]>('skills:changed'),
};
