export { runFollowThroughCheck } from './follow-through/check';
export { extractGoals, looksMutatingIntent } from './follow-through/extraction';
export { clearGoalLedger, recordExtractedGoals, releaseOpenGoals } from './follow-through/ledger';
export { repairToolCall } from './gate/repair';
export { rollforwardCalls } from './gate/rollforward';
export { validateArgs } from './gate/validate';
export { batchNotExecutedResult, verdictToolResult, type WorldModelVerdict } from './gate/verdict';
export { registerContractHandlers } from './proof/contract-handlers';
export { registerAfterActionHandlers } from './reports/after-action';
export { registerHarnessRecsHandlers } from './reports/recommendations';
export { verifyWorkspaceTool } from './workspace-tools/verify-workspace';
export { workspaceContextTool } from './workspace-tools/workspace-context';
export {
  beginWorldModelTurn,
  clearWorldModelBudget,
  isWorldModelTurnDowngraded,
  recordInterventionAndMaybeDowngrade,
} from './world-model/budget';
export { modeAtLeast, resolveWorldModelConfig } from './world-model/config';
export { clearWorldModelState } from './world-model/observations';
export { recordWorldModelOutcome } from './world-model/outcome';
export type { TaskWorkspace } from './world-model/paths';
export { checkSearchRedundancy } from './world-model/searches';
