/*
 * Spawns background shells and manages them by processId, with output lines and the exit pushed as
 * events.
 */
import { event, request } from '../declare';
import type { BackgroundShell, BackgroundShellArgs, BgExitEvent, BgLineEvent } from '../records/shells';

/**
 * kill reports whether it killed the process; destroy answers null, so it gives no such sign.
 */
export const shellBg = {
  spawn: request<[args: BackgroundShellArgs], BackgroundShell>('shell:bg:spawn', 1),
  list: request<[], BackgroundShell[]>('shell:bg:list', 0),
  get: request<[processId: string], BackgroundShell>('shell:bg:get', 1),
  kill: request<[processId: string], { killed: boolean }>('shell:bg:kill', 1),
  destroy: request<[processId: string], null>('shell:bg:destroy', 1),
  onLine: event<BgLineEvent>('shell:bg:line'),
  onExit: event<BgExitEvent>('shell:bg:exit'),
};
