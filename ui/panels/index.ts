// The tools beside a task, and the palettes that reach files and commands. Each tool's body loads on demand.

export { WorkflowPalette } from './command-menu/workflow-palette';
export { QuickOpenPalette } from './quick-open/quick-open-palette';
export { ToolsPanel } from './tool-panel/tools-panel';
