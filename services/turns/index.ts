export { STRATEGY_COMPLETED } from './async-events/prompt-block';
export { drainAsyncEventsForPrompt, enqueueAsyncEvent, listPendingAsyncEvents } from './async-events/store';
export { notifyTaskChange, subscribeTaskChanges, type TaskChangeSignal } from './async-events/task-changes';
export { runHeadlessTurn } from './chat/agent-turn';
export { registerChatHandlers } from './chat/handlers';
export { addSingleReply } from './chat/single-reply';
export { toAcceptableMessages } from './context/acceptable-messages';
export { buildAgentSystemPrompt } from './context/agent-prompts';
export { estimateTokens } from './context/compress';
export {
  registerNotificationsHandlers,
  registerSessionsMessagingHandlers,
  registerTurnControlHandlers,
} from './control/handlers';
export { stopRunningTurn } from './control/interrupt';
export { consumeSteersAtBoundary, recoverTargetSteers } from './control/steer-delivery';
export { interruptTaskTool, pushNotificationTool, sendToSessionTool, sendToTaskTool } from './control/tools';
export { recoverTurnControlOnStartup } from './ledger/recovery';
export { turnRuntimeRegistry } from './ledger/registry';
export type { TurnRuntime } from './ledger/runtime';
export { listTurns } from './ledger/turns';
export { clearCapabilityTrackingForConversation } from './rounds/capability';
