export { followChatEvents } from './events';
export type { FollowUpOutcome } from './follow-ups';
export { followUpText, replaceFollowUpText } from './input';
export type { ArtifactActivity, RunPhase } from './record';
export { roundOf } from './rounds';
export { wasStored } from './send';
export { type ChatStore, useChatStore } from './store';
export { isUnderWay, type ToolCallCard, type ToolCallStatus } from './tool-history';
export {
  type ConversationFollowUpState,
  moveQueuedFollowUp,
} from './turn-state';
export { onTurnSettled } from './turns';
