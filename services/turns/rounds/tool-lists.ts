/*
 * Decides which tools the model is offered in each round of a turn. A conversation gets either the
 * full list or a lazy one that grows as tools are unlocked, and both pass through the same filter
 * for tools whose setting is off. The setting for the surface is read only for the first round;
 * later rounds follow the state kept for the conversation, so the first build has to come before
 * any rebuild.
 */
import type { ApiTool } from '#services/providers';
import { readSetting } from '#services/settings';
import {
  activateLazySurface,
  getUnlockedTools,
  isLazyActive,
  isSurfaceDowngraded,
  toolRegistry,
} from '#services/tools';

/** Tools that models are offered only while their setting is on. */
const GATED_PACKS = [
  { setting: 'orchestrationEnabled', names: ['agent_fanout', 'agent_critique', 'agent_advisor'] },
  { setting: 'loopsEnabled', names: ['schedule_wakeup', 'loop_enqueue', 'loop_complete_task', 'loop_control'] },
  {
    setting: 'browserDeveloperModeEnabled',
    names: [
      'browser_console_observe',
      'browser_dom_snapshot',
      'browser_runtime_inspect',
      'browser_performance_inspect',
      'browser_trace_window',
      'browser_screenshot_annotate',
      'browser_network_observe',
      'browser_network_body',
    ],
  },
] as const;

/** The tools of a turn's first round. */
export function buildDispatchTools(conversationId: string, provider: string): ApiTool[] {
  if (readSetting('toolSurface') !== 'lazy' || isSurfaceDowngraded(conversationId)) return fullSurface(provider);
  activateLazySurface(conversationId);
  return lazySurface(conversationId, provider);
}

/** What a search unlocked in one round is offered in the next. */
export function rebuildToolsForNextRound(conversationId: string, provider: string, current: ApiTool[]): ApiTool[] {
  if (isLazyActive(conversationId)) return lazySurface(conversationId, provider);
  // A conversation downgraded during the turn moves to the full list. Otherwise the current list
  // is returned as it is, without reading the settings of the packs again.
  return isSurfaceDowngraded(conversationId) ? fullSurface(provider) : current;
}

function fullSurface(provider: string): ApiTool[] {
  return applyGatedPackFilters(toolRegistry.getNormalizedToolsForProvider(provider));
}

function lazySurface(conversationId: string, provider: string): ApiTool[] {
  const unlockedNames = getUnlockedTools(conversationId);
  return applyGatedPackFilters(toolRegistry.getModelToolSurface(provider, { unlockedNames }));
}

function applyGatedPackFilters(tools: ApiTool[]): ApiTool[] {
  // Settings are read at each build. With only `loopsEnabled` off, its four names are withheld and
  // the other packs pass.
  const withheld: string[] = GATED_PACKS.flatMap(({ setting, names }) => (readSetting(setting) ? [] : names));
  return tools.filter((tool) => !withheld.includes(tool.function.name));
}
