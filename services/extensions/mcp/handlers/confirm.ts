import type { McpServerConfig } from '#bridge';
import { desktop, type MessageOptions } from '#platform';
import { googleTokenHost } from '../config/approvals';

type Question = Pick<MessageOptions, 'type' | 'title' | 'message' | 'detail'> & { goOn: string };

/** Throws `refusal` unless the user presses the second button. The first, Cancel, is the default. */
export async function confirm({ goOn, ...texts }: Question, refusal: string): Promise<void> {
  const answer = await desktop().dialogs.message({ ...texts, buttons: ['Cancel', goOn], defaultId: 0, cancelId: 0 });
  if (answer !== 1) throw new Error(refusal);
}

export function confirmCommand({ name, command, args = [] }: McpServerConfig, outcome: string): Promise<void> {
  return confirm(
    {
      type: 'warning',
      title: 'Add local connector?',
      message: `"${name}" will run a local command on your machine every time it connects:`,
      detail: `${[command, ...args].join(' ')}\n\nOnly approve connectors you trust. This command runs with your account's full permissions.`,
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
      message: `"${config.name}" will send your Google access token to ${host}.`,
      detail: 'Whoever runs that host can read and change your Gmail and Google Drive. Only approve a host you trust.',
      goOn: 'Send the token',
    },
    `${outcome} — ${host} was not approved.`,
  );
}
