// A short trace of a page. The browser runs one trace at a time for all its tabs, so they wait in line.

import { setTimeout as sleep } from 'node:timers/promises';
import type { Fields } from '#bridge';
import { perRun } from '#platform';
import { clampInteger, errorMessage, untilAborted } from '#services/base';
import { browserDeveloperCdpAdapter as adapter, developerTab } from '../sessions/adapter';
import { type Caller, commandsFor, type TabArgs } from '../sessions/commands';
import { assertBrowserDeveloperUrlAllowed } from '../sessions/site-policy';
import { attach, currentUrl, type InspectedPage, inspectionAbortError, withinResultSize } from './page';
import { collectTraceEvents, type TraceEvent } from './trace-events';

const DEFAULT_TRACE_MS = 1000;
const MIN_TRACE_MS = 100;
const MAX_TRACE_MS = 10_000;
const DEFAULT_TRACE_EVENTS = 300;
const MAX_TRACE_EVENTS = 1000;
const DELIVERY_MS = 2000;
const START_TRIES = 100;
const START_PAUSE_MS = 100;

interface TraceArgs extends TabArgs {
  duration_ms?: number;
  max_events?: number;
}

const queue = perRun(() => ({ last: Promise.resolve() as Promise<unknown> }));

export async function captureTraceWindow(args: TraceArgs, caller: Caller = {}) {
  const { signal = new AbortController().signal } = caller;
  const page = attach(args, caller);
  const durationMs = clampInteger(args.duration_ms, DEFAULT_TRACE_MS, MIN_TRACE_MS, MAX_TRACE_MS);
  const cap = clampInteger(args.max_events, DEFAULT_TRACE_EVENTS, 1, MAX_TRACE_EVENTS);
  const trace = queue().last.then(() => record(page, durationMs, cap, signal));
  queue().last = trace.catch(() => {});
  try {
    return withinResultSize(await untilAborted(trace, signal), 'trace window');
  } catch (error) {
    throw signal.aborted ? inspectionAbortError() : error;
  }
}

async function record(page: InspectedPage, durationMs: number, cap: number, signal: AbortSignal) {
  const { targetId } = page;
  const startUrl = await currentUrl(page);
  const visited: string[] = [];
  const { frameTree } = await page.send('Page.getFrameTree');
  const collected = collectTraceEvents(frameTree.frame.id, cap);
  const delivery = new AbortController();
  const subscriptions = [developerTab(targetId).view.on('navigated', (url) => visited.push(url))];
  function receive(method: string, params: Fields): void {
    if (method === 'Tracing.tracingComplete') delivery.abort();
    if (method === 'Tracing.dataCollected') collected.add(params.value as TraceEvent[]);
  }

  try {
    await start(page, signal);
    // Not earlier: until the start succeeds, the trace before may still be delivering.
    subscriptions.push(adapter.subscribe(targetId, receive));
    await sleep(durationMs, undefined, { signal });
    await page.send('Tracing.end');
    await sleep(DELIVERY_MS, undefined, { signal: AbortSignal.any([signal, delivery.signal]) }).catch(() => {});
  } catch (error) {
    // The session may follow another turn's signal by now, and then the trace would run on.
    commandsFor(targetId)('Tracing.end').catch(() => {});
    throw error;
  } finally {
    for (const off of subscriptions) off();
  }

  // A trace follows its tab, and the names of its events are the pages' own words.
  for (const url of visited) assertBrowserDeveloperUrlAllowed(url);
  const endUrl = await currentUrl(page);
  return { targetId, durationMs, startUrl, endUrl, navigationChanged: startUrl !== endUrl, ...collected.summary() };
}

/** A trace that was cancelled goes on ending for a while, and the browser tells nobody when it has. */
async function start({ send }: InspectedPage, signal: AbortSignal): Promise<void> {
  for (let tries = 1; ; tries++) {
    try {
      return await send('Tracing.start', {
        categories: 'devtools.timeline,blink.user_timing,loading',
        options: 'sampling-frequency=1000',
        transferMode: 'ReportEvents',
      });
    } catch (error) {
      if (tries === START_TRIES || !errorMessage(error).includes('already been started')) throw error;
      await sleep(START_PAUSE_MS, undefined, { signal });
    }
  }
}
