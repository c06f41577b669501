// A server may ask the user to open a web page. Nothing opens without the user's consent.

import type { ElicitRequest, ElicitResult } from '@modelcontextprotocol/sdk/types.js';
import { type McpElicitationEvent, mcp } from '#bridge';
import { desktop } from '#platform';
import { cutText, push } from '#services/base';
import { getAskUserRuntime } from '#services/tools';
import { withClocksStopped } from '../manager/requests';
import { callEach, type McpServerState, managerState, recordServerEvent } from '../manager/state';

const CONSENT_LIMIT_MS = 600_000;
const MAX_MESSAGE_CHARS = 500;
const STATUS_AFTER = { accept: 'accepted', decline: 'declined', cancel: 'cancelled' } as const;

/**
 * Emits `awaiting-consent` and then the outcome under the same ids. A request in another mode than
 * `url` is declined without an event or a question.
 */
export async function answerElicitation(
  server: McpServerState,
  request: ElicitRequest['params'],
  signal: AbortSignal,
): Promise<ElicitResult> {
  if (request.mode !== 'url') return { action: 'decline' };
  const { url, message, elicitationId } = request;
  const serverId = server.config.id;
  // False for an address that does not parse. The spread below then adds no `domain` key, and the
  // consent step declines.
  const domain = URL.canParse(url) && new URL(url).hostname;
  const event = { serverId, elicitationId, ...(domain && { domain }) };
  emitElicitation({ ...event, status: 'awaiting-consent' });
  const action = await withClocksStopped(server, () =>
    requestMcpUrlElicitationConsent({ serverId, url, message }, signal),
  );
  emitElicitation({ ...event, status: STATUS_AFTER[action] });
  return { action };
}

export function emitElicitation(event: McpElicitationEvent): void {
  callEach(managerState().callbacks.elicitation, event);
  push(mcp.onElicitationChanged, event);
  recordServerEvent('mcp.elicitation', { ...event });
}

async function requestMcpUrlElicitationConsent(
  { serverId, url, message }: { serverId: string; url: string; message: string },
  signal: AbortSignal,
): Promise<ElicitResult['action']> {
  if (!URL.canParse(url)) return 'decline';
  const { protocol, hostname, href } = new URL(url);
  // Other schemes, such as `file:`, could open something else than a web page. They are declined
  // without asking.
  if (protocol !== 'https:' && protocol !== 'http:') return 'decline';
  // The host name stands before the server's own message, which is cut to 500 characters. The
  // first option shows the full address.
  const question = {
    header: 'MCP consent',
    question: `${serverId} wants to open ${hostname}. ${cutText(message, MAX_MESSAGE_CHARS)}`,
    options: [
      { label: 'Open URL', description: href },
      { label: 'Decline', description: 'Do not open the external site.' },
    ],
    timeoutMs: CONSENT_LIMIT_MS,
  };
  const answer = await getAskUserRuntime().ask(question, signal);
  const choice = answer.kind === 'single' ? answer.label : undefined;
  // The label is the key: it must match the option above to the letter, or consent turns into
  // `cancel`. An answer of another kind also counts as `cancel`.
  if (choice !== 'Open URL') return choice === 'Decline' ? 'decline' : 'cancel';
  // Opens the address that the user was shown, in the parser's form.
  await desktop().opener.url(href);
  return 'accept';
}
