import { type McpResourceChange, mcp } from '#bridge';
import { push } from '#services/base';
import { callEach, managerState, recordServerEvent } from '../manager/state';
import { validateResourceUri } from './bounds';

/** The interface reloads its lists at every change that it hears of. */
const LIST_CHANGE_INTERVAL_MS = 2000;

/** Passes a change on at once, and all that follow too soon as one at the end of the interval. */
export function throttleListChanges(serverId: string, signal: AbortSignal): () => void {
  let interval: NodeJS.Timeout | undefined;
  let isDue = false;
  signal.addEventListener('abort', () => clearTimeout(interval));

  function passOn(): void {
    interval = undefined;
    if (!isDue || signal.aborted) return;
    isDue = false;
    interval = setTimeout(passOn, LIST_CHANGE_INTERVAL_MS);
    emitResourceChange({ serverId, kind: 'list-changed' });
  }

  return () => {
    isDue = true;
    if (!interval) passOn();
  };
}

export function emitResourceUpdate(serverId: string, uri: string): void {
  try {
    validateResourceUri(uri);
  } catch {
    return;
  }
  emitResourceChange({ serverId, kind: 'resource-updated', uri });
}

function emitResourceChange(change: McpResourceChange): void {
  callEach(managerState().callbacks.resourceChange, change);
  push(mcp.onResourceChanged, change);
  recordServerEvent('mcp.resource.changed', { serverId: change.serverId, kind: change.kind });
}
