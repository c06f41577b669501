/*
 * Narrows the tools by role. The lists matter only for tools that mutate, because the others pass
 * the filter anyway.
 */
import type { ToolDescriptor } from '#bridge';

const REVIEWER_TOOLS = [
  ...['workspace_context', 'view_image', 'read_thread_terminal', 'shell_list', 'shell_monitor', 'shell_output'],
  ...['browser_get_current_tab', 'browser_evaluate_readonly', 'browser_find', 'browser_screenshot', 'frontend_qa'],
  ...['web_search', 'web_open', 'web_find', 'image_search', 'time_lookup', 'create_document', 'get_goal'],
];

/**
 * Built on the reviewers' list, so a name added there reaches planners too.
 */
const PLANNER_TOOLS = [
  ...REVIEWER_TOOLS,
  ...['load_workspace_dependencies', 'finance_quote', 'weather_lookup', 'sports_lookup'],
  ...['update_plan', 'create_goal', 'update_goal', 'mark_chapter', 'ask_user_question', 'memory_add'],
];

/** Planners and reviewers get the tools that change nothing, and those on their list. Other roles get every tool. */
export function filterToolsForRole(descriptors: ToolDescriptor[], role: string): ToolDescriptor[] {
  if (role !== 'planner' && role !== 'reviewer') return descriptors;
  const listed = role === 'planner' ? PLANNER_TOOLS : REVIEWER_TOOLS;
  // A new mutating tool stays hidden from both roles until its exact name is listed.
  return descriptors.filter(({ name, mutates }) => !mutates || listed.includes(name));
}
