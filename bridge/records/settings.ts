import type { BrowserDeveloperSitePolicy } from './browser';
import type { Fields } from './common';

export interface ModelConfig {
  temperature: number;
  topP: number;
  maxTokens: number | null;
  systemPromptOverride: string;
}

/**
 * The record of settings.json, with the defaults beneath it. It is open: other keys have their default in
 * the code that owns them, and keys that nobody knows are kept.
 */
export type AppSettings = KnownSettings & Fields;

export interface KnownSettings {
  theme: string;
  themePreset: string;
  themeMode: 'dark' | 'light';
  fontSize: number;
  defaultModel: string;
  sidebarCollapsed: boolean;
  artifactPanelWidth: number;
  minimizeToTray: boolean;
  autoCheckUpdates: boolean;
  aiGeneratedTitles: boolean;
  /** How a message is delivered that is sent while a turn runs. */
  followUpBehavior: 'steer' | 'queue';
  /** By model id. */
  modelConfig: Record<string, Partial<ModelConfig>>;
  customModels: Fields[];
  toolSurface: 'full' | 'lazy';
  toolResultSpill: boolean;
  toolResultSpillBytes: number;
  /** 0 or less turns the watchdog off; less than 5000 counts as 5000. */
  streamInactivityMs: number;
  /** 0 or less means none; less than 5000 counts as 5000. */
  mcpCallTimeoutMs: number;
  /** Adds `agenticCodingSkills` to every turn. */
  agenticCodingMode: boolean;
  agenticCodingSkills: string[];
  /** The filters that shorten the output of shell commands. */
  snipEnabled: boolean;
  snipVerbose: boolean;
  /** The characters that a forked task may take along. */
  safeSeedLength: number;
  includePastReasoningInContext: boolean;
  browserDeveloperModeEnabled: boolean;
  /** By web origin; an origin without an entry is asked about. */
  browserDeveloperSitePolicies: Record<string, BrowserDeveloperSitePolicy>;
  loopsEnabled: boolean;
  loopMaxIterations: number;
  loopMaxWallclockMs: number;
  loopTokenBudget: number;
  loopMaxConcurrent: number;
  loopMinIntervalSeconds: number;
  orchestrationEnabled: boolean;
  orchMaxTokensPerRun: number;
  orchMaxWallclockMs: number;
  orchMaxCandidates: number;
  orchMaxDepth: number;
  /** Empty when there is no advisor. */
  orchAdvisorModel: string;
  openrouterFallbacks: string[];
  workspaceWorldModel: 'off' | 'verify' | 'repair' | 'full';
  worldModelRepairBudget: number;
  worldModelFollowThroughRounds: number;
  /** Empty for the turn's own model. */
  worldModelExtractionModel: string;
  openrouterProviderSort: 'default' | 'price' | 'latency' | 'throughput';
  openrouterProviderOrder: string[];
  openrouterProviderIgnore: string[];
}

export const DEFAULT_APP_SETTINGS: Readonly<KnownSettings> = {
  theme: 'dark',
  themePreset: 'tolvane-blue',
  themeMode: 'dark',
  fontSize: 14,
  defaultModel: 'deepseek-v4-pro',
  sidebarCollapsed: false,
  artifactPanelWidth: 420,
  minimizeToTray: false,
  autoCheckUpdates: true,
  aiGeneratedTitles: false,
  followUpBehavior: 'steer',
  modelConfig: {},
  customModels: [],
  toolSurface: 'full',
  toolResultSpill: true,
  toolResultSpillBytes: 8192,
  streamInactivityMs: 60_000,
  mcpCallTimeoutMs: 120_000,
  agenticCodingMode: false,
  agenticCodingSkills: ['plan', 'context', 'verify'],
  snipEnabled: true,
  snipVerbose: false,
  safeSeedLength: 8192,
  includePastReasoningInContext: true,
  browserDeveloperModeEnabled: false,
  browserDeveloperSitePolicies: {},
  loopsEnabled: false,
  loopMaxIterations: 25,
  loopMaxWallclockMs: 1_800_000,
  loopTokenBudget: 500_000,
  loopMaxConcurrent: 1,
  loopMinIntervalSeconds: 30,
  orchestrationEnabled: false,
  orchMaxTokensPerRun: 400_000,
  orchMaxWallclockMs: 1_800_000,
  orchMaxCandidates: 4,
  orchMaxDepth: 2,
  orchAdvisorModel: '',
  openrouterFallbacks: [],
  workspaceWorldModel: 'full',
  worldModelRepairBudget: 5,
  worldModelFollowThroughRounds: 5,
  worldModelExtractionModel: '',
  openrouterProviderSort: 'default',
  openrouterProviderOrder: [],
  openrouterProviderIgnore: [],
};
