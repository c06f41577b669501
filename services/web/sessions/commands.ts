import type { ProtocolMapping } from 'devtools-protocol/types/protocol-mapping';
import type { TabOwner } from '#bridge';
import { withinLimit } from '#services/base';
import { browserDeveloperCdpAdapter } from './adapter';

type Commands = ProtocolMapping.Commands;

/** A page answers nothing while its own script runs, a dialog is open, or the next document is awaited. */
export const ANSWER_TIMEOUT_MS = 15_000;

export interface TabArgs {
  /** Without it, the caller's active tab. */
  tab_id?: string;
}

/** A tool names its task as the owner. The panel names none. */
export interface Caller {
  owner?: TabOwner;
  signal?: AbortSignal;
}

export type Send = <Method extends keyof Commands>(
  method: Method,
  ...params: Commands[Method]['paramsType']
) => Promise<Commands[Method]['returnType']>;

/** Sends commands over a tab's developer session, with the protocol's types. */
export function commandsFor(targetId: string, signal?: AbortSignal): Send {
  return (method, ...[params]) =>
    withinLimit(
      ANSWER_TIMEOUT_MS,
      undefined,
      () => browserDeveloperCdpAdapter.sendCommand(targetId, method, params, { signal }),
      `${method} timed out`,
    );
}
