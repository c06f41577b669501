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
  pushNotificationTool,
  sendToTaskTool,
  interruptTaskTool,
  sendToSessionTool,
  readToolResultTool,
  ...artifactTools,
];

export function registerTools(): void {
  for (const { descriptor, handler } of TOOL_CATALOGUE) toolRegistry.registerNative(descriptor, handler);
}
