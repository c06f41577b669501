/*
 * Describes hooks, which are script or shell commands tied to an event, from the input that
 * creates one to the context of a run and the log entries that come out of it.
 */
import type { Fields } from './common';

export type HookEvent = 'sessionStart' | 'promptSubmit' | 'preToolUse' | 'postToolUse' | 'agentStop';

export const DEFAULT_HOOK_TIMEOUT_MS = 5000;

export interface HookRecord {
  id: string;
  event: HookEvent;
  label: string;
  /** The body of a script hook, or the command line of a shell hook. */
  command: string;
  enabled: boolean;
  createdAt: number;
  language: 'js' | 'shell';
  /** Bounds script hooks only. */
  timeoutMs: number;
}

export type HookInput = Pick<HookRecord, 'event' | 'label' | 'command'> &
  Partial<Pick<HookRecord, 'language' | 'timeoutMs'>>;

/**
 * The id and creation time stay fixed. Unlike `HookInput`, a patch can carry `enabled`.
 */
export type HookPatch = Partial<Omit<HookRecord, 'id' | 'createdAt'>>;

export interface HookContext {
  conversationId?: string;
  toolName?: string;
  args?: Fields;
  result?: string;
  promptBody?: string;
  cwd?: string;
}

export interface HookLogEntry {
  hookId: string;
  hookLabel: string;
  kind: 'log' | 'error';
  message: string;
}

export interface HookTestRequest {
  code: string;
  event: HookEvent;
  context?: HookContext;
  timeoutMs?: number;
}

/**
 * `thrown` stands apart from `logs`, so a result can hold both an error and the entries logged.
 */
export interface HookTestResult {
  thrown?: string;
  logs: HookLogEntry[];
}
