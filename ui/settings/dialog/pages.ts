import type { ComponentType } from 'react';
import { onDemand } from '#ui/kit';
import type { SettingsLeafId } from '#ui/state';

/** The component of each page. Its code loads when the page is first shown. */
export const SETTINGS_PAGES: Record<SettingsLeafId, ComponentType> = {
  general: onDemand(async () => (await import('../behaviour/general')).GeneralSettings),
  automations: onDemand(async () => (await import('../automations/automations')).AutomationsSettings),
  appearance: onDemand(async () => (await import('../behaviour/appearance')).AppearanceSettings),
  models: onDemand(async () => (await import('../models/models')).ModelSettings),
  api: onDemand(async () => (await import('../keys/api-keys')).ApiKeySettings),
  github: onDemand(async () => (await import('../github/github')).GitHubSettings),
  webTools: onDemand(async () => (await import('../services/web-tools')).WebToolsSettings),
  currentInfo: onDemand(async () => (await import('../services/current-info')).CurrentInfoSettings),
  imageGen: onDemand(async () => (await import('../services/image-generation')).ImageGenSettings),
  tools: onDemand(async () => (await import('../behaviour/tools')).ToolSettings),
  agenticCoding: onDemand(async () => (await import('../behaviour/coding')).AgenticCodingSettings),
  hooks: onDemand(async () => (await import('../hooks/hooks')).HooksSettings),
  loops: onDemand(async () => (await import('../behaviour/loops')).LoopSettings),
  orchestration: onDemand(async () => (await import('../behaviour/orchestration')).OrchestrationSettings),
  worldModel: onDemand(async () => (await import('../behaviour/world-model')).WorldModelSettings),
  timeouts: onDemand(async () => (await import('../behaviour/timeouts')).StreamingTimeoutsSettings),
  seedBudget: onDemand(async () => (await import('../behaviour/seed-budget')).SeedBudgetSettings),
  reasoning: onDemand(async () => (await import('../behaviour/reasoning-audit')).ReasoningAuditSettings),
  library: onDemand(async () => (await import('../library/library')).LibraryView),
  rag: onDemand(async () => (await import('../library/rag')).RagSettings),
  permissions: onDemand(async () => (await import('../policies/permissions')).PermissionsSettings),
  planGoal: onDemand(async () => (await import('../policies/plans')).PlanGoalSettings),
  snip: onDemand(async () => (await import('../filters/snip')).SnipSettings),
  persistence: onDemand(async () => (await import('../storage/persistence')).PersistenceSettings),
  activity: onDemand(async () => (await import('../activity/timeline')).ActivityTimeline),
};
