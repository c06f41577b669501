import { DEFAULT_APP_SETTINGS } from '#bridge';
import { getConversation } from '#services/conversations';
import { readSetting } from '#services/settings';

/** A ceiling of 0 is none. */
export interface LoopConfig {
  /** The one switch for loops, wake-ups and scheduled automations. */
  enabled: boolean;
  maxIterations: number;
  maxWallclockMs: number;
  tokenBudget: number;
  /** How many loops one tick advances, one after another. */
  maxConcurrent: number;
  minIntervalSeconds: number;
}

export function readLoopConfig(): LoopConfig {
  return {
    enabled: readSetting('loopsEnabled'),
    maxIterations: readAmount('loopMaxIterations'),
    maxWallclockMs: readAmount('loopMaxWallclockMs'),
    tokenBudget: readAmount('loopTokenBudget'),
    maxConcurrent: Math.max(1, readAmount('loopMaxConcurrent')),
    minIntervalSeconds: Math.max(1, readAmount('loopMinIntervalSeconds')),
  };
}

/** The model of unattended turns that name none: the task's own, and without a task the user's default. */
export function modelOfTask(conversationId: string | undefined): string {
  return (conversationId && getConversation(conversationId)?.model) || readSetting('defaultModel');
}

function readAmount(
  name: `loop${'MaxIterations' | 'MaxWallclockMs' | 'TokenBudget' | 'MaxConcurrent' | 'MinIntervalSeconds'}`,
): number {
  const amount = readSetting(name);
  return amount >= 0 ? amount : DEFAULT_APP_SETTINGS[name];
}
