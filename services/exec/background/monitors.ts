import { randomUUID } from 'node:crypto';
import { EventEmitter } from 'node:events';
import type {
  BgLineEvent,
  MonitorEvent,
  MonitorExitEvent,
  MonitorHandle,
  MonitorLineEntry,
  MonitorLineEvent,
  MonitorMatchedEvent,
  MonitorOptions,
  MonitorReadResult,
} from '#bridge';
import { perRun } from '#platform';
import { errorMessage } from '#services/base';
import { withPatternTimeLimit } from '../timed-pattern';
import { BUS_MAX_LISTENERS, shellBackgroundBus } from './shells';

const BUFFER_CAP = 2000;

interface Monitor {
  handle: MonitorHandle;
  pattern: RegExp | null;
  /** The first line of the current read that the pattern matches. */
  matchAhead?: string;
  buffer: MonitorLineEntry[];
}

export const monitorBus = new EventEmitter<{
  'monitor:line': [MonitorLineEvent];
  'monitor:matched': [MonitorMatchedEvent];
  'monitor:exit': [MonitorExitEvent];
  'monitor:stopped': [MonitorEvent];
}>().setMaxListeners(BUS_MAX_LISTENERS);

/** In start order. */
const monitors = perRun(() => new Map<string, Monitor>());
/** The buses last as long as the process, and so does the subscription. */
let busSubscribed = false;

/** Follows the lines that the shell prints from now on. Whether there is such a shell is not asked. */
export function startMonitor(options?: MonitorOptions): MonitorHandle {
  if (!options?.processId) throw new Error('monitor:start — processId is required');
  ensureSubscribed();
  const { processId, untilPattern = null } = options;
  const pattern = untilPattern ? compile(untilPattern) : null;
  const handle: MonitorHandle = {
    id: randomUUID(),
    processId,
    untilPattern,
    status: 'active',
    matchedLine: null,
    startedAt: Date.now(),
    finishedAt: null,
    bytesWritten: 0,
    lineCount: 0,
  };
  monitors().set(handle.id, { handle, pattern, buffer: [] });
  return { ...handle };
}

export function readMonitor(streamId: string, since?: number): MonitorReadResult {
  const monitor = monitors().get(streamId);
  if (!monitor) throw new Error(`monitor:read — unknown streamId ${streamId}`);
  const cursor = typeof since === 'number' ? since : 0;
  const lines = monitor.buffer.filter(({ seq }) => seq > cursor);
  return { handle: { ...monitor.handle }, lines, cursor: lines.at(-1)?.seq ?? cursor };
}

/** False for an unknown id. */
export function stopMonitor(streamId: string): boolean {
  const handle = monitors().get(streamId)?.handle;
  if (handle?.status === 'active') {
    finish(handle, 'stopped');
    monitorBus.emit('monitor:stopped', { streamId, processId: handle.processId });
  }
  return handle !== undefined;
}

export function destroyMonitor(streamId: string): void {
  stopMonitor(streamId);
  monitors().delete(streamId);
}

export function destroyAllMonitors(): void {
  for (const streamId of monitors().keys()) destroyMonitor(streamId);
}

export function listMonitors(): MonitorHandle[] {
  return [...monitors().values()].map(({ handle }) => ({ ...handle }));
}

function compile(source: string): RegExp {
  try {
    return new RegExp(source);
  } catch {
    throw new Error(`monitor:start — invalid untilPattern regex: ${source}`);
  }
}

function ensureSubscribed(): void {
  if (busSubscribed) return;
  busSubscribed = true;
  shellBackgroundBus.on('bg-lines-ahead', (processId, lines) => {
    for (const monitor of activeMonitorsOf(processId)) monitor.matchAhead = firstMatch(monitor, lines);
  });
  shellBackgroundBus.on('bg-line', (event) => {
    for (const monitor of activeMonitorsOf(event.processId)) ingestLine(monitor, event);
  });
  shellBackgroundBus.on('bg-exit', (event) => {
    for (const { handle } of activeMonitorsOf(event.processId)) {
      finish(handle, 'exited');
      monitorBus.emit('monitor:exit', { streamId: handle.id, ...event });
    }
  });
}

function activeMonitorsOf(processId: string): Monitor[] {
  return [...monitors().values()].filter(({ handle }) => handle.status === 'active' && handle.processId === processId);
}

function ingestLine(monitor: Monitor, { processId, stream, line, at }: BgLineEvent): void {
  const { handle, buffer } = monitor;
  const entry = { seq: ++handle.lineCount, stream, line, at };
  handle.bytesWritten += line.length;
  if (buffer.push(entry) > BUFFER_CAP) buffer.shift();
  monitorBus.emit('monitor:line', { streamId: handle.id, processId, entry });

  if (line !== monitor.matchAhead) return;
  handle.matchedLine = line;
  finish(handle, 'matched');
  monitorBus.emit('monitor:matched', { streamId: handle.id, processId, matchedLine: line, entry });
}

/** A pattern that runs out of time is dropped, or it would hold up the whole program again at every read. */
function firstMatch(monitor: Monitor, lines: string[]): string | undefined {
  const { pattern, handle } = monitor;
  if (!pattern) return undefined;
  try {
    return withPatternTimeLimit(() => lines.find((line) => pattern.test(line)));
  } catch (error) {
    console.warn(`[shell-bg] monitor ${handle.id} goes on without its pattern ${pattern}:`, errorMessage(error));
    monitor.pattern = null;
    handle.untilPattern = null;
    return undefined;
  }
}

function finish(handle: MonitorHandle, status: MonitorHandle['status']): void {
  handle.status = status;
  handle.finishedAt = Date.now();
}
