/*
 * Gathers the functions with which the service modules register their request handlers, and calls
 * them one after another. The list holds the functions themselves, so loading this module
 * registers nothing; that happens when registerAllIpcHandlers is called. The imports are grouped
 * by module, but the list alone decides the order of the calls. A new family therefore needs an
 * import and a place in the list, chosen with regard to what its neighbours do besides
 * registering. The handlers of the shell and of the updates have register functions of their own
 * and are not part of this list.
 */
import {
  registerAgentsHandlers,
  registerAsyncEventHandlers,
  registerTasksHandlers,
  registerWorkflowsHandlers,
} from '#services/agents';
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
import {
  registerCcSkillImportHandlers,
  registerMcpHandlers,
  registerPluginsHandlers,
  registerSkillsHandlers,
  registerSlashHandlers,
} from '#services/extensions';
import {
  registerFilesHandlers,
  registerGitHubHandlers,
  registerReviewHandlers,
  registerWorktreeHandlers,
} from '#services/git';
import { registerRagHandlers, registerResearchHandlers } from '#services/knowledge';
import { registerAutomationsHandlers, registerLoopsHandlers } from '#services/loops';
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
import {
  registerAfterActionHandlers,
  registerContractHandlers,
  registerHarnessRecsHandlers,
} from '#services/verification';
import {
  registerBrowserHandlers,
  registerCurrentInfoHandlers,
  registerImageToolsHandlers,
  registerWebToolsHandlers,
} from '#services/web';

/** Some families do more than register, so the order matters. */
const REQUEST_FAMILIES: (() => void)[] = [
  registerChatHandlers,
  registerTurnControlHandlers,
  registerConversationHandlers,
  registerContractHandlers,
  registerSettingsHandlers,
  registerModelHandlers,
  registerSkillsHandlers,
  registerMemoryHandlers,
  registerMcpHandlers,
  registerArtifactHandlers,
  registerFilesHandlers,
  registerTerminalHandlers,
  registerBrowserHandlers,
  registerReviewHandlers,
  registerWorktreeHandlers,
  registerHooksHandlers,
  registerAutomationsHandlers,
  registerProjectsHandlers,
  registerToolsHandlers,
  registerPermissionsHandlers,
  registerWebToolsHandlers,
  registerCurrentInfoHandlers,
  registerImageToolsHandlers,
  registerPlanHandlers,
  registerGitHubHandlers,
  registerEventsHandlers,
  registerRagHandlers,
  registerSlashHandlers,
  registerPluginsHandlers,
  registerChaptersHandlers,
  registerMonitorHandlers,
  registerTasksHandlers,
  registerWorkflowsHandlers,
  registerAsyncEventHandlers,
  registerAgentsHandlers,
  registerLoopsHandlers,
  registerNotificationsHandlers,
  registerSessionsMessagingHandlers,
  registerAskUserHandlers,
  registerStatusLineHandlers,
  registerResearchHandlers,
  registerSnipHandlers,
  registerCcSkillImportHandlers,
  registerPersistenceHandlers,
  registerAfterActionHandlers,
  registerHarnessRecsHandlers,
];

/**
 * Keeps no note of having run, so a second call would go through every family again. A headless
 * run does without it, because it shares the data with the open program and answers no requests.
 */
export function registerAllIpcHandlers(): void {
  // The calls are synchronous and nothing catches their errors: if one throws, the families behind
  // it stay unregistered and the error reaches the caller. Whatever a function returns is dropped,
  // so a promise would not be waited for.
  for (const register of REQUEST_FAMILIES) register();
}
