import { declarationsOf, exposed, unexposed } from '#bridge';
import { handle } from '#services/base';
import {
  registerArtifactHandlers,
  registerChaptersHandlers,
  registerConversationHandlers,
  registerMemoryHandlers,
  registerPlanHandlers,
  registerProjectsHandlers,
} from '#services/conversations';
import { registerPersistenceHandlers } from '#services/db';
import { registerEventsHandlers } from '#services/event-log';
import { registerMonitorHandlers, registerSnipHandlers, registerTerminalHandlers } from '#services/exec';
import { registerSlashHandlers } from '#services/extensions';
import { registerFilesHandlers, registerReviewHandlers } from '#services/git';
import { registerModelHandlers, registerSettingsHandlers } from '#services/providers';
import { registerStatusLineHandlers } from '#services/settings';
import {
  registerAskUserHandlers,
  registerHooksHandlers,
  registerPermissionsHandlers,
  registerToolsHandlers,
} from '#services/tools';
import {
  registerChatHandlers,
  registerNotificationsHandlers,
  registerSessionsMessagingHandlers,
  registerTurnControlHandlers,
} from '#services/turns';

/** Some families do more than register, so the order matters. */
const REQUEST_FAMILIES: (() => void)[] = [
  registerChatHandlers,
  registerTurnControlHandlers,
  registerConversationHandlers,
  registerSettingsHandlers,
  registerModelHandlers,
  registerMemoryHandlers,
  registerArtifactHandlers,
  registerFilesHandlers,
  registerTerminalHandlers,
  registerReviewHandlers,
  registerHooksHandlers,
  registerProjectsHandlers,
  registerToolsHandlers,
  registerPermissionsHandlers,
  registerPlanHandlers,
  registerEventsHandlers,
  registerSlashHandlers,
  registerChaptersHandlers,
  registerMonitorHandlers,
  registerNotificationsHandlers,
  registerSessionsMessagingHandlers,
  registerAskUserHandlers,
  registerStatusLineHandlers,
  registerSnipHandlers,
  registerPersistenceHandlers,
];

export function registerAllIpcHandlers(): void {
  for (const register of REQUEST_FAMILIES) register();
  answerUnbuiltRequests();
}

function answerUnbuiltRequests(): void {
  for (const declaration of declarationsOf({ exposed, unexposed })) {
    if (declaration.kind !== 'request' || !declaration.unbuilt) continue;
    handle<unknown[], unknown>(declaration, () => {
      throw new Error(`${declaration.channel} is not built yet`);
    });
  }
}
