export { destroyArtifactView } from './artifact-view/view';
export { registerArtifactHandlers } from './artifacts/handlers';
export { mirrorLegacyResearchArtifact } from './artifacts/mirrors';
export { drainPendingArtifacts } from './artifacts/pending';
export { artifactTools } from './artifacts/tools/list';
export { markChapter } from './chapters/chapters';
export { registerChaptersHandlers } from './chapters/handlers';
export { buildChaptersBlock } from './chapters/prompt-block';
export { forkCollections } from './forks/seed-document';
export { registerConversationHandlers, runningTurns } from './handlers/handlers';
export { deleteMemoryFile, writeMemoryFile } from './memory/changes';
export { addMemory } from './memory/entries';
export { registerMemoryHandlers } from './memory/handlers';
export { initializeMemoryStore, shutdownMemoryStore } from './memory/lifecycle';
export { buildMemoryBlock, buildMemoryIndexBlock } from './memory/prompt';
export { listMemoryFiles } from './memory/queries';
export { goalLoopTransitionHandler } from './plans/goal-loop';
export { bindGoalLoop, createGoal, getGoal, listGoals, transitionGoal, updateGoal } from './plans/goals';
export { registerPlanHandlers } from './plans/handlers';
export { isOutOfBudget } from './plans/lifecycle';
export { applyUpdatePlan } from './plans/steps';
export { registerProjectsHandlers } from './projects/handlers';
export { getProject } from './projects/projects';
export { backfillSessionsFts } from './search/backfill';
export { emitChatEvent } from './store/chat-events';
export { createConversation, getConversation, listConversations } from './store/conversations';
export {
  deleteConversation,
  deleteConversationRows,
  deletionCleanUps,
  forgetConversation,
} from './store/delete-conversation';
export { findMessage, getEffectiveMessages, getMessages } from './store/messages';
export { drainPendingDocuments, pushPendingDocument } from './store/pending-documents';
export { type NewMessage, saveMessage } from './store/save-message';
export {
  isPlanModeActive,
  setConversationArchived,
  setConversationClosed,
  setConversationPinned,
  setPlanModeActive,
  updateConversationTitle,
} from './store/setters';
export { getProjectWorkspace, getTaskWorkspace } from './store/task-workspace';
export { clearToolUnlocks, loadToolUnlocks, saveToolUnlocks } from './store/tool-unlocks';
