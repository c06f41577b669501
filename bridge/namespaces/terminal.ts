import { event, request } from '../declare';
import type {
  SpawnedTerminal,
  TerminalDataEvent,
  TerminalExitEvent,
  TerminalSessionSnapshot,
  TerminalSpawnArgs,
} from '../records/terminals';

export const terminal = {
  snapshot: request<[args: { id: string }], TerminalSessionSnapshot | null>('terminal:snapshot', 1),
  spawn: request<[args: TerminalSpawnArgs], SpawnedTerminal>('terminal:spawn', 1),
  /** Fails without an error text when no shell runs under the id. */
  write: request<[args: { id: string; data: string }], boolean>('terminal:write', 1),
  /** Answers whether a running terminal took the size. It is 80 by 24 until then. */
  resize: request<[args: { id: string; cols: number; rows: number }], boolean>('terminal:resize', 1),
  /** Fails without an error text when no shell runs under the id. */
  kill: request<[args: { id: string }], boolean>('terminal:kill', 1),
  onData: event<TerminalDataEvent>('terminal:data'),
  onExit: event<TerminalExitEvent>('terminal:exit'),
};
