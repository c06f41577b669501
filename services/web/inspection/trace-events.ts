// The browser traces all its processes, so it also delivers what other tasks' tabs and untrusted sites do, with the
// names that those pages give their marks. Only the processes that worked for the traced tab's frame count.

import { boundedText } from '../observer/redact';

const MAX_NAME = 300;
const MAX_PHASE = 20;

export interface TraceEvent {
  name: string;
  cat: string;
  ph: string;
  ts: number;
  dur?: number;
  pid: number;
  tid: number;
  args?: { data?: { frame?: string }; beginData?: { frame?: string } };
}

export function collectTraceEvents(frameId: string, cap: number) {
  const ownProcesses = new Set<number>();
  const countByProcess = new Map<number, number>();
  /** The first of every process: whose it is may show only later. */
  const kept: TraceEvent[] = [];

  return {
    add(delivered: TraceEvent[]): void {
      for (const { args, ...event } of delivered) {
        if ((args?.data ?? args?.beginData)?.frame === frameId) ownProcesses.add(event.pid);
        const earlier = countByProcess.get(event.pid) ?? 0;
        countByProcess.set(event.pid, earlier + 1);
        if (earlier < cap) kept.push(event);
      }
    },
    summary() {
      const observedEvents = [...ownProcesses].reduce((sum, pid) => sum + (countByProcess.get(pid) ?? 0), 0);
      const events = kept
        .filter(({ pid }) => ownProcesses.has(pid))
        .slice(0, cap)
        .map(summarize);
      return { observedEvents, returnedEvents: events.length, truncated: observedEvents > events.length, events };
    },
  };
}

function summarize({ name, cat, ph, ts, dur, pid, tid }: TraceEvent) {
  return {
    name: boundedText(name, MAX_NAME),
    category: boundedText(cat, MAX_NAME),
    phase: boundedText(ph, MAX_PHASE),
    timestamp: ts,
    duration: dur,
    processId: pid,
    threadId: tid,
  };
}
