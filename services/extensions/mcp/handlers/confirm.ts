import type { McpServerConfig } from '#bridge';
import { desktop, type MessageOptions } from '#platform';
import { googleTokenHost } from '../config/approvals';

type Question = Pick<MessageOptions, 'type' | 'title' | 'message' | 'detail'> & { goOn: string };

/** Throws `refusal` unless the user presses the second button. The first, Cancel, is the default. */
export async function confirm({ goOn, ...texts }: Question, refusal: string): Promise<void> {
  const answer = await desktop().dialogs.message({ ...texts, buttons: ['Cancel', goOn], defaultId: 0, cancelId: 0 });
  if (answer !== 1) throw new Error(refusal);
}

/** A variable such as NODE_OPTIONS can make a harmless command run anything. Only names show: values may be tokens. */
export function confirmCommand({ name, command, args = [], env = {} }: McpServerConfig, outcome: string) {
  const variables = Object.keys(env).join(', ');
  const paragraphs = [
    [command, ...args].join(' '),
    variables && `It sets these environment variables, which can change what it runs: ${variables}`,
    "Only approve connectors you trust. This command runs with your account's full permissions.",
  ];
  return confirm(
    {
      type: 'warning',
      title: 'Add local connector?',
      message: `"${spelledOut(name)}" will run a local command on your machine every time it connects:`,
      detail: paragraphs.filter(Boolean).map(spelledOut).join('\n\n'),
      goOn: 'Run this command',
    },
    `${outcome} — local command was not approved.`,
  );
}

export function confirmGoogleHost(config: McpServerConfig, outcome: string): Promise<void> {
  const host = googleTokenHost(config);
  return confirm(
    {
      type: 'warning',
      title: 'Share your Google sign-in?',
      message: `"${spelledOut(config.name)}" will send your Google access token to ${host}.`,
      detail: 'Whoever runs that host can read and change your Gmail and Google Drive. Only approve a host you trust.',
      goOn: 'Send the token',
    },
    `${outcome} — ${host} was not approved.`,
  );
}

/** Line breaks could push the rest of a warning out of sight, and marks of direction could reorder it. */
function spelledOut(text: string): string {
  return text.replace(/[\p{Cc}\p{Cf}\p{Zl}\p{Zp}]/gu, (hidden) => `\\u{${hidden.codePointAt(0)?.toString(16)}}`);
}
