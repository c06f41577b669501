/*
 * Holds the ordered list of native tools and hands each one to the tool registry. The service
 * domains define the tools; some are imported singly, others as arrays that are spread in place,
 * so the order inside such an array becomes part of the whole order. registerTools walks the list
 * from front to back and passes on the descriptor and the handler of each entry. An import alone
 * registers nothing: a new tool also needs a place in the list, unless it joins one of the spread
 * arrays.
 */
import { agentAdvisorTool, agentCritiqueTool, agentFanoutTool, multiAgentRunTool, taskTools } from '#services/agents';
import type { NativeTool } from '#services/base';
import { artifactTools } from '#services/conversations';
import {
  loadWorkspaceDependenciesTool,
  readThreadTerminalTool,
  shellCommandTool,
  shellListTool,
  shellMonitorTool,
  shellOutputTool,
  shellStopTool,
} from '#services/exec';
import { mcpResourceTools, skillOpenTool } from '#services/extensions';
import { pullRequestTools } from '#services/git';
import { automationTools, goalLoopTools, loopTools } from '#services/loops';
import {
  applyPatchTool,
  askUserQuestionTool,
  createDocumentTool,
  createGoalTool,
  enterPlanModeTool,
  exitPlanModeTool,
  getGoalTool,
  markChapterTool,
  memoryAddTool,
  readToolResultTool,
  requestPermissionsTool,
  toolRegistry,
  updateGoalTool,
  updatePlanTool,
  viewImageTool,
} from '#services/tools';
import { interruptTaskTool, pushNotificationTool, sendToSessionTool, sendToTaskTool } from '#services/turns';
import { verifyWorkspaceTool, workspaceContextTool } from '#services/verification';
import {
  browserDeveloperTools,
  browserTools,
  financeQuoteTool,
  frontendQaTool,
  imageEditTool,
  imageGenerateTool,
  imageSearchTool,
  imageVariationTool,
  sportsLookupTool,
  timeLookupTool,
  weatherLookupTool,
  webFindTool,
  webOpenTool,
  webSearchTool,
} from '#services/web';

/** Models are offered the tools in this order, and a search ranks equal matches by it. */
const TOOL_CATALOGUE: NativeTool[] = [
  memoryAddTool,
  shellCommandTool,
  shellMonitorTool,
  shellListTool,
  shellStopTool,
  shellOutputTool,
  enterPlanModeTool,
  exitPlanModeTool,
  markChapterTool,
  askUserQuestionTool,
  createDocumentTool,
  applyPatchTool,
  viewImageTool,
  readThreadTerminalTool,
  loadWorkspaceDependenciesTool,
  requestPermissionsTool,
  updatePlanTool,
  getGoalTool,
  createGoalTool,
  updateGoalTool,
  workspaceContextTool,
  verifyWorkspaceTool,
  ...browserTools,
  ...browserDeveloperTools,
  frontendQaTool,
  webSearchTool,
  webOpenTool,
  webFindTool,
  imageSearchTool,
  timeLookupTool,
  financeQuoteTool,
  weatherLookupTool,
  sportsLookupTool,
  imageGenerateTool,
  imageEditTool,
  imageVariationTool,
  multiAgentRunTool,
  agentFanoutTool,
  agentCritiqueTool,
  agentAdvisorTool,
  ...taskTools,
  ...loopTools,
  pushNotificationTool,
  sendToTaskTool,
  interruptTaskTool,
  sendToSessionTool,
  readToolResultTool,
  skillOpenTool,
  ...mcpResourceTools,
  ...artifactTools,
  ...pullRequestTools,
  ...automationTools,
  ...goalLoopTools,
];

/**
 * Start-up calls this before it registers the request handlers and starts the services. Nothing is
 * caught here: if one registration throws, the tools after it stay unregistered, and the error
 * travels up to startApplication, which ends the process with code 1.
 */
export function registerTools(): void {
  for (const { descriptor, handler } of TOOL_CATALOGUE) toolRegistry.registerNative(descriptor, handler);
}
