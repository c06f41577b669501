/*
 * Lists, creates, changes, deletes and tests hook records through named request channels.
 */
import { request } from '../declare';
import type { HookInput, HookPatch, HookRecord, HookTestRequest, HookTestResult } from '../records/hooks';

/**
 * update and delete answer only a boolean, so a caller that needs the changed record calls list
 * again.
 */
export const hooks = {
  list: request<[], HookRecord[]>('hooks:list', 0),
  create: request<[input: HookInput], HookRecord>('hooks:create', 1),
  update: request<[id: string, patch: HookPatch], boolean>('hooks:update', 2),
  delete: request<[id: string], boolean>('hooks:delete', 1),
  test: request<[payload: HookTestRequest], HookTestResult>('hooks:test', 1),
};
