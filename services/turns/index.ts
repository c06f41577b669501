export { type HeadlessTurnInput, runHeadlessTurn } from './chat/agent-turn';
export { registerChatHandlers } from './chat/handlers';
export { addSingleReply } from './chat/single-reply';
export { buildAgentSystemPrompt } from './context/agent-prompts';
export {
  registerNotificationsHandlers,
  registerSessionsMessagingHandlers,
  registerTurnControlHandlers,
} from './control/handlers';
export { stopRunningTurn } from './control/interrupt';
export { interruptTaskTool, pushNotificationTool, sendToSessionTool, sendToTaskTool } from './control/tools';
export { recoverTurnControlOnStartup } from './ledger/recovery';
export { turnRuntimeRegistry } from './ledger/registry';
export { clearCapabilityTrackingForConversation } from './rounds/capability';
