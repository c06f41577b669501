/** The tools of the right panel, in the order in which menus offer them. "terminal" opens the dock, not a tab. */
export const TOOL_LABELS = {
  files: 'Files',
  sidechat: 'Side chat',
  browser: 'Browser',
  review: 'Review',
  terminal: 'Terminal',
  environment: 'Environment',
  sources: 'Sources',
  artifacts: 'Artifacts',
  plan: 'Plan',
  background: 'Background tasks',
  afterAction: 'After action',
  loop: 'Loops',
  agents: 'Agents',
} as const;

export type RightPanelToolId = keyof typeof TOOL_LABELS;

export const TOOL_IDS = Object.keys(TOOL_LABELS) as RightPanelToolId[];
