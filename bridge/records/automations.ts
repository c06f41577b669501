/** When an automation runs. Times are epoch milliseconds; a schedule has either `cron` or `everySeconds`. */
export type AutomationTiming =
  | { kind: 'one_shot'; at: number }
  | { kind: 'schedule'; cron?: string; everySeconds?: number; startAt?: number }
  | { kind: 'event'; eventName: string }
  | { kind: 'monitor'; everySeconds: number; startAt?: number };

export interface AutomationRetryPolicy {
  /** For one occurrence, its first run included. */
  maxAttempts: number;
  /** Doubles with each further attempt. */
  retryDelaySeconds: number;
}

export type AutomationTrigger = AutomationTiming & AutomationRetryPolicy;

/** Runs the automations that name no model. */
export const DEFAULT_AUTOMATION_MODEL = 'deepseek-v4-flash';

export interface Automation {
  id: string;
  label: string;
  /** The expression of a cron schedule; otherwise the last one that was given, or empty. */
  cron: string;
  prompt: string;
  model: string | null;
  enabled: boolean;
  createdAt: number;
  lastRunAt: number | null;
  /** The reply of the last run, or "[error] " and its message. */
  lastResult: string | null;
  trigger: AutomationTrigger;
  nextRunAt: number | null;
  lastTriggerKey: string | null;
  /** The number of the latest failed attempt; 0 after a success. */
  retryAttempt: number;
  retryAt: number | null;
  disabledReason: 'one-shot-completed' | 'one-shot-failed' | 'disabled' | null;
  goalId: string | null;
  goalConversationId: string | null;
  /** Its own ceilings for the loop of its goal. */
  loopMaxIterations: number | null;
  loopMaxWallclockMs: number | null;
  loopTokenBudget: number | null;
}

/** Needs `cron` or `trigger`. */
export interface AutomationInput {
  label: string;
  prompt: string;
  cron?: string;
  trigger?: AutomationTiming & Partial<AutomationRetryPolicy>;
  model?: string | null;
}

export type AutomationPatch = Partial<AutomationInput & { enabled: boolean }>;

export interface AutomationRunOutcome {
  started: boolean;
  status: 'already-running' | 'deduplicated' | 'completed' | 'failed' | 'not-found';
  automationId: string;
  triggerKey: string;
  attempt: number;
}

export type CronValidation =
  { valid: false; error: string } | { valid: true; description: string | null; nextFireAt: number | null };
