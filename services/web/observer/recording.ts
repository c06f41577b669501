// Turns the protocol's events into two bounded lists. Everything is redacted as it is captured, and no body is kept.

import type { Protocol } from 'devtools-protocol';
import type { ProtocolMapping } from 'devtools-protocol/types/protocol-mapping';
import { browserDeveloperCdpAdapter } from '../sessions/adapter';
import { canonicalBrowserOrigin } from '../sessions/site-policy';
import { boundedText, redactUrl, sanitizeHeaders } from './redact';

const ENTRY_CAP = 500;
const MAX_CONSOLE_TEXT = 8192;

export const CONSOLE_LEVELS = ['log', 'warning', 'error', 'info', 'debug'] as const;
export const CONSOLE_SOURCES = ['console', 'exception', 'log'] as const;

interface Observation {
  /** The tab's id, a colon and the entry's sequence number. */
  cursor: string;
  targetId: string;
  navigationId: number;
  at: number;
}

export interface ConsoleObservation extends Observation {
  level: (typeof CONSOLE_LEVELS)[number];
  source: (typeof CONSOLE_SOURCES)[number];
  text: string;
  url?: string;
  line?: number;
  column?: number;
}

export interface NetworkObservation extends Observation {
  /** Shared by all steps of a redirect. */
  requestId: string;
  url: string;
  method: string;
  resourceType?: string;
  requestHeaders: Record<string, string>;
  status?: number;
  statusText?: string;
  mimeType?: string;
  protocol?: string;
  responseHeaders?: Record<string, string>;
  finishedAt?: number;
  encodedDataLength?: number;
  failed?: true;
  cancelled?: boolean;
  errorText?: string;
}

export interface Captured<Entry> {
  sequence: number;
  /** The site whose decision says whether the entry may be read. A session outlives a move to another site. */
  origin: string | null;
  entry: Entry;
}

export interface Recording {
  targetId: string;
  navigationId: number;
  /** Counts the entries of both lists, and runs on when they are cleared. */
  sequence: number;
  topFrameId?: string;
  /** Of the top document, once this session has seen one arrive. */
  documentUrl?: string;
  console: Captured<ConsoleObservation>[];
  network: Captured<NetworkObservation>[];
}

type Events = ProtocolMapping.Events;
type Listeners = { [Method in keyof Events]?: (recording: Recording, params: Events[Method][0]) => void };

const LISTENERS: Listeners = {
  'Page.frameNavigated'(recording, { frame }) {
    if (frame.parentId) return;
    recording.navigationId++;
    recording.documentUrl = frame.url;
  },
  'Runtime.consoleAPICalled'(recording, { type, args, stackTrace }) {
    const level = type === 'assert' ? 'error' : levelOf(type);
    pushConsole(recording, level, 'console', args.map(remoteValueText).join(' '), stackTrace?.callFrames[0]);
  },
  'Runtime.exceptionThrown'(recording, { exceptionDetails: details }) {
    const text = details.exception?.description || details.text || 'Uncaught exception';
    pushConsole(recording, 'error', 'exception', text, details);
  },
  'Log.entryAdded'(recording, { entry }) {
    pushConsole(recording, levelOf(entry.level), 'log', entry.text, entry);
  },
  'Network.requestWillBeSent'(recording, { requestId, request, type, frameId, redirectResponse }) {
    if (redirectResponse) updateRequest(recording, requestId, describeResponse(redirectResponse));
    // The page that is being left still stands while the next one is requested.
    const isTopDocument = type === 'Document' && frameId === (recording.topFrameId ?? frameId);
    const entry = {
      requestId,
      url: redactUrl(request.url),
      method: boundedText(request.method.toUpperCase()),
      resourceType: type,
      requestHeaders: sanitizeHeaders(request.headers),
    };
    capture(recording, recording.network, entry, isTopDocument ? request.url : undefined);
  },
  'Network.responseReceived'(recording, { requestId, response }) {
    const { mimeType, protocol } = response;
    updateRequest(recording, requestId, { ...describeResponse(response), mimeType: boundedText(mimeType), protocol });
  },
  'Network.loadingFinished'(recording, { requestId, encodedDataLength }) {
    updateRequest(recording, requestId, { finishedAt: Date.now(), encodedDataLength });
  },
  'Network.loadingFailed'(recording, { requestId, canceled, errorText }) {
    updateRequest(recording, requestId, {
      finishedAt: Date.now(),
      failed: true,
      cancelled: canceled === true,
      errorText: boundedText(errorText) || 'request failed',
    });
  },
};

export function onMessage(recording: Recording, method: string, params: unknown): void {
  LISTENERS[method as keyof Events]?.(recording, params as never);
}

/** After redirects, that is the step which the response and its body belong to. */
export function newestRequest({ network }: Recording, requestId: string): Captured<NetworkObservation> | undefined {
  return network.findLast(({ entry }) => entry.requestId === requestId);
}

function updateRequest(recording: Recording, requestId: string, change: Partial<NetworkObservation>): void {
  const request = newestRequest(recording, requestId);
  if (request) Object.assign(request.entry, change);
}

function describeResponse({ status, statusText, headers }: Protocol.Network.Response) {
  return { status, statusText: boundedText(statusText), responseHeaders: sanitizeHeaders(headers) };
}

function pushConsole(
  recording: Recording,
  level: ConsoleObservation['level'],
  source: ConsoleObservation['source'],
  text: string,
  { url, lineNumber, columnNumber }: { url?: string; lineNumber?: number; columnNumber?: number } = {},
): void {
  capture(recording, recording.console, {
    level,
    source,
    text: boundedText(text, MAX_CONSOLE_TEXT),
    url: url && redactUrl(url),
    line: lineNumber,
    column: columnNumber,
  });
}

function capture<Entry extends Observation>(
  recording: Recording,
  list: Captured<Entry>[],
  facts: Omit<Entry, keyof Observation>,
  pageUrl = recording.documentUrl ?? browserDeveloperCdpAdapter.documentUrl(recording.targetId),
): void {
  const { targetId, navigationId } = recording;
  const sequence = ++recording.sequence;
  const entry = { cursor: `${targetId}:${sequence}`, targetId, navigationId, at: Date.now(), ...facts } as Entry;
  if (list.push({ sequence, origin: canonicalBrowserOrigin(pageUrl), entry }) > ENTRY_CAP) list.shift();
}

function levelOf(name: string): ConsoleObservation['level'] {
  return CONSOLE_LEVELS.find((level) => level === name) ?? 'log';
}

function remoteValueText({ value, description, type }: Protocol.Runtime.RemoteObject): string {
  return value === undefined ? (description ?? type) : String(value);
}
