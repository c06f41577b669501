import type { TurnControlRejection } from './turns';

/** The answer to every request. */
export type IpcResult<Data = unknown> = { success: true; data: Data } | Failure;

export interface Failure {
  success: false;
  error: string;
  /** Why a turn-control request was refused. */
  rejection?: TurnControlRejection;
  /** Set when a terminal request found no running shell. */
  data?: false;
  /** Set when a skill bundle was not imported because its plugin exists. */
  bundleSkippedReason?: 'already-installed';
}

/** A record whose fields are not spelled out: foreign JSON, or input that its handler checks. */
export type Fields = Record<string, unknown>;

/** Removes the listener, timer or watcher whose creation returned it. Calling it twice is harmless. */
export type Off = () => void;

/** A rectangle in device-independent pixels. */
export interface Bounds {
  x: number;
  y: number;
  width: number;
  height: number;
}

/** An event that belongs to one task. */
export interface TaskEvent {
  conversationId: string;
}

export interface AppNotice {
  message: string;
}
