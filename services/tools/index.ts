export { registerAskUserHandlers } from './ask-user/handlers';
export { getAskUserRuntime, startQuestions } from './ask-user/runtime';
export { askUserQuestionTool } from './ask-user/tool';
export { fireHooks } from './hooks/fire';
export { registerHooksHandlers } from './hooks/handlers';
export { createDocumentTool } from './native/create-document';
export { createGoalTool, getGoalTool, updateGoalTool } from './native/goals';
export { markChapterTool } from './native/mark-chapter';
export { memoryAddTool } from './native/memory-add';
export { enterPlanModeTool, exitPlanModeTool, updatePlanTool } from './native/plan';
export { objectSchema } from './native/schema';
export { viewImageTool } from './native/view-image';
export { executeApplyPatch, resolvePathWithinWorkspace } from './patch/apply';
export { applyHunks, HunkMismatchError } from './patch/hunks';
export { type PatchHunk, type PatchOperation, parsePatch } from './patch/parse';
export { applyPatchTool } from './patch/tool';
export { permissionsService, policyWorkspace } from './permissions/approvals';
export { registerPermissionsHandlers } from './permissions/handlers';
export { listPolicies, upsertPolicy } from './permissions/policies';
export { requestPermissionsTool } from './permissions/request-permissions';
export { descriptorNeedsApproval } from './permissions/rule';
export { isMutatingDescriptor, isParallelizableDescriptor } from './registry/descriptors';
export { registerToolsHandlers } from './registry/handlers';
export { type McpTool, mcpTools, NODE_REPL_SERVER_ID } from './registry/mcp';
export { toolRegistry } from './registry/registry';
export { runScript, type Script, stopIdleScriptThreads } from './scripts/run-script';
export { inspectShellCommand } from './shell-inspection/inspect';
export { gcSpillDir } from './spill/clean-up';
export { readToolResultTool } from './spill/read';
export { maybeSpillToolResult, spillThreshold } from './spill/spill';
export { providerToolName } from './surface/alias';
export { TOOL_SEARCH_TOOL, TOOL_SEARCH_TOOL_NAME } from './surface/lazy';
export { handleToolSearch } from './unlocks/tool-search';
export {
  activateLazySurface,
  clearToolUnlockState,
  getUnlockedTools,
  isLazyActive,
  isSurfaceDowngraded,
  unlockTools,
} from './unlocks/unlocks';
export { requiredFields, validateToolArguments } from './validation/validate';
