// Records a tab's console and traffic from the first read until its developer session ends, and hands them out in pages.

import type { ObservationStatus } from '#bridge';
import { perRun } from '#platform';
import { clampInteger, requiredText, trimmedText } from '#services/base';
import { browserDeveloperCdpAdapter as adapter } from '../sessions/adapter';
import { type Caller, commandsFor, type TabArgs } from '../sessions/commands';
import { assertDeveloperMode, storedSiteDecision } from '../sessions/site-policy';
import {
  type Captured,
  type ConsoleObservation,
  type NetworkObservation,
  newestRequest,
  onMessage,
  type Recording,
} from './recording';
import { redactSensitiveText } from './redact';

const DEFAULT_PAGE_SIZE = 100;
const MAX_PAGE_SIZE = 200;
const DEFAULT_BODY_BYTES = 16_384;
const MIN_BODY_BYTES = 256;
const MAX_BODY_BYTES = 65_536;
const TEXT_MIME =
  /^(text\/|application\/(json|ld\+json|xml|xhtml\+xml|javascript|x-javascript|graphql|x-www-form-urlencoded))/i;

interface ListArgs extends TabArgs {
  action?: 'list' | 'clear';
  after_cursor?: string;
  limit?: number;
  navigation_id?: number;
}

interface ConsoleArgs extends ListArgs, Partial<Pick<ConsoleObservation, 'level' | 'source' | 'text'>> {}

interface NetworkArgs extends ListArgs {
  url?: string;
  method?: string;
  status_min?: number;
  status_max?: number;
  mime_type?: string;
}

interface ObservationPage<Entry> {
  targetId: string;
  navigationId: number;
  count: number;
  entries: Entry[];
  /** Null when no more entries follow. */
  nextCursor: string | null;
}

const recordings = perRun(() => new Map<string, Recording>());

export async function observeConsole(args: ConsoleArgs, caller?: Caller): Promise<ObservationPage<ConsoleObservation>> {
  const recording = await ensureRecording(args, caller);
  return page(recording, recording.console, args, (entry) => {
    const { level = entry.level, source = entry.source } = args;
    return entry.level === level && entry.source === source && contains(entry.text, args.text);
  });
}

export async function observeNetwork(args: NetworkArgs, caller?: Caller): Promise<ObservationPage<NetworkObservation>> {
  const recording = await ensureRecording(args, caller);
  const { status_min = 0, status_max = Infinity } = args;
  const method = trimmedText(args.method).toUpperCase();
  return page(
    recording,
    recording.network,
    args,
    (entry) =>
      contains(entry.url, args.url) &&
      contains(entry.mimeType ?? '', args.mime_type) &&
      (!method || entry.method === method) &&
      (entry.status ?? 0) >= status_min &&
      (entry.status ?? Infinity) <= status_max,
  );
}

export async function readNetworkBody(args: TabArgs & { request_id: string; max_bytes?: number }, caller?: Caller) {
  const requestId = requiredText(args.request_id, 'request_id');
  const recording = await ensureRecording(args, caller);
  const { targetId } = recording;
  const request = newestRequest(recording, requestId);
  if (!request || !isAllowed(request.origin)) throw new Error(`Unknown request_id ${requestId} for target ${targetId}`);
  const { url, mimeType = '' } = request.entry;
  if (!TEXT_MIME.test(mimeType)) throw new Error(`Response body MIME type is not text-safe: ${mimeType || 'unknown'}`);

  const { body, base64Encoded } = await commandsFor(targetId, caller?.signal)('Network.getResponseBody', { requestId });
  const text = base64Encoded ? Buffer.from(body, 'base64').toString() : body;
  const bytes = Buffer.byteLength(text);
  const cap = clampInteger(args.max_bytes, DEFAULT_BODY_BYTES, MIN_BODY_BYTES, MAX_BODY_BYTES);
  const redacted = Buffer.from(redactSensitiveText(text));
  const truncated = Math.max(bytes, redacted.length) > cap;
  return { targetId, requestId, url, mimeType, bytes, truncated, body: redacted.toString('utf8', 0, cap) };
}

export function observationStatus(targetId: string): ObservationStatus | null {
  const recording = recordings().get(targetId);
  if (!recording) return null;
  const { navigationId, console, network } = recording;
  return { targetId, navigationId, consoleCount: console.length, networkCount: network.length };
}

/** The recording goes on. */
export function clearObservations(targetId: string): void {
  const recording = recordings().get(targetId);
  if (recording) Object.assign(recording, { console: [], network: [] });
}

/** Checks the mode and the site, and starts the tab's recording unless it runs already. */
export async function ensureRecording({ tab_id }: TabArgs, { owner, signal }: Caller = {}): Promise<Recording> {
  assertDeveloperMode();
  const { targetId } = adapter.attach(tab_id, signal, owner);
  const running = recordings().get(targetId);
  if (running) return running;

  const recording: Recording = { targetId, navigationId: 0, sequence: 0, console: [], network: [] };
  recordings().set(targetId, recording);
  const subscriptions = [
    adapter.subscribe(targetId, (method, params) => onMessage(recording, method, params)),
    adapter.onSessionEnd((endedId) => endedId === targetId && forget()),
  ];
  function forget(): void {
    for (const off of subscriptions) off();
    if (recordings().get(targetId) === recording) recordings().delete(targetId);
  }

  const send = commandsFor(targetId, signal);
  try {
    const [{ frameTree }] = await Promise.all([
      send('Page.getFrameTree'),
      ...(['Page.enable', 'Runtime.enable', 'Log.enable', 'Network.enable'] as const).map((method) => send(method)),
    ]);
    recording.topFrameId = frameTree.frame.id;
    return recording;
  } catch (error) {
    forget();
    throw error;
  }
}

function page<Entry extends ConsoleObservation | NetworkObservation>(
  { targetId, navigationId }: Recording,
  list: Captured<Entry>[],
  { action, after_cursor, limit, navigation_id }: ListArgs,
  matches: (entry: Entry) => boolean,
): ObservationPage<Entry> {
  if (action === 'clear') list.length = 0;
  const after = action === 'clear' ? 0 : cursorSequence(after_cursor, targetId);
  const allowedOrigins = [...new Set(list.map(({ origin }) => origin))].filter(isAllowed);
  const following = list
    .filter(({ sequence, origin }) => sequence > after && allowedOrigins.includes(origin))
    .map(({ entry }) => entry)
    .filter((entry) => entry.navigationId === (navigation_id ?? entry.navigationId) && matches(entry));
  const entries = following.slice(0, clampInteger(limit, DEFAULT_PAGE_SIZE, 1, MAX_PAGE_SIZE));
  const nextCursor = following.length > entries.length ? (entries.at(-1)?.cursor ?? null) : null;
  return { targetId, navigationId, count: entries.length, entries, nextCursor };
}

function cursorSequence(cursor: string | undefined, targetId: string): number {
  if (!cursor) return 0;
  const colon = cursor.lastIndexOf(':');
  if (colon < 0 || cursor.slice(0, colon) !== targetId) {
    throw new Error(`Cursor does not belong to browser target ${targetId}`);
  }
  const sequence = Number(cursor.slice(colon + 1));
  if (!Number.isSafeInteger(sequence) || sequence < 0) throw new Error('Invalid browser cursor');
  return sequence;
}

function isAllowed(origin: string | null): boolean {
  return origin !== null && storedSiteDecision(origin) === 'allow';
}

function contains(text: string, part?: string): boolean {
  return text.toLowerCase().includes(trimmedText(part).toLowerCase());
}
