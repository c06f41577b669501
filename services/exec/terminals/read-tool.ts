/*
 * Gives a model a read-only view of the user's running terminals. The conversation's id, or null
 * without one, goes to both session functions, so listing and reading cover the same owner's
 * sessions. A missing session is answered in plain text, not thrown as an error.
 */
import { nativeTool } from '#services/base';
import { keepEnd } from '../capture';
import { ptyGetBuffer, ptyListSessions } from './sessions';

/** In characters. */
const PTY_READ_CAP = 50_000;

interface ReadThreadTerminalArgs {
  terminal_id?: string;
}

export const readThreadTerminalTool = nativeTool<ReadThreadTerminalArgs>(
  {
    name: 'read_thread_terminal',
    title: 'Read terminal output',
    description:
      'Return the tail (about 50 KB) of the rolling output buffer of an active terminal session: the most recently ' +
      'active one when no id is given. Answers "no active terminal sessions" when there is none.',
    inputSchema: {
      type: 'object',
      properties: {
        terminal_id: {
          type: 'string',
          description: 'The terminal session id. When omitted, the most recently active session is used.',
        },
      },
      additionalProperties: false,
    },
    risks: ['read'],
    requiresApproval: false,
    parallelizable: true,
  },
  (args, { conversationId }) => executeReadThreadTerminal(args, conversationId ?? null),
);

function executeReadThreadTerminal(args: ReadThreadTerminalArgs, conversationId: string | null): string {
  const running = ptyListSessions(conversationId);
  const [mostRecent] = running;
  if (mostRecent === undefined) return 'read_thread_terminal: no active terminal sessions.';

  // An empty id counts as omitted, hence `||`. A named session need not be running itself: a
  // finished one that is still kept can be read while another one runs.
  const target = args.terminal_id || mostRecent;
  const buffer = ptyGetBuffer(target, conversationId);
  // Null stands for an unknown id and for another conversation's session alike, so both get the
  // same answer.
  if (buffer === null) {
    return `read_thread_terminal: no terminal session with id "${target}". Active sessions: ${running.join(', ')}`;
  }

  const cutNote = buffer.length > PTY_READ_CAP ? ` (returning last ${PTY_READ_CAP})` : '';
  const body = buffer ? `--- output ---\n${keepEnd(buffer, PTY_READ_CAP)}` : '(empty)';
  return `terminal_id: ${target} · buffered: ${buffer.length} bytes${cutNote}\n${body}`;
}
