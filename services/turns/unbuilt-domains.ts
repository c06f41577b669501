// What a turn asks of the domains that are not built yet. Each answer is the one that the domain gives when it is
// switched off, and goes away when the domain arrives.

import type { Fields } from '#bridge';
import type { ApiMessage, ChatOnceResult } from '#services/providers';

// The world model, of services/verification.

const MODES = ['off', 'verify', 'repair', 'full'] as const;
type WorldModelMode = (typeof MODES)[number];

export interface WorldModelVerdict {
  applicable: boolean;
  violations: { kind: string; path?: string }[];
}

export interface WorldModelContext {
  workspaceRoot?: string;
  conversationId: string;
}

const APPLICABLE: WorldModelVerdict = { applicable: true, violations: [] };

export const resolveWorldModelConfig = (_settings: Fields) => ({
  mode: 'off' as WorldModelMode,
  repairBudget: 0,
  followThroughRounds: 0,
  extractionModel: null as string | null,
});
export const modeAtLeast = (mode: WorldModelMode, floor: WorldModelMode) => MODES.indexOf(mode) >= MODES.indexOf(floor);
export const isWorldModelTurnDowngraded: (conversationId: string) => boolean = () => false;
export const analyzeToolCall: (toolName: string, args: Fields) => Fields | undefined = () => undefined;
export const validateAnalysis: (analysis: Fields, context: WorldModelContext) => WorldModelVerdict = () => APPLICABLE;
export const verdictToolResult: (toolName: string, verdict: WorldModelVerdict) => string = () => '';
export const batchNotExecutedResult: (violationIndex: number, toolName: string) => string = () => '';
export const repairToolCall = (_toolName: string, args: Fields, _context: WorldModelContext) => ({
  outcome: 'verdict' as 'repaired' | 'verdict',
  args,
  notes: [] as { kind: string; detail: string }[],
  editsUsed: 0,
});
export const rollforwardCalls: (
  calls: { toolName: string; args: Fields | null }[],
  context: WorldModelContext,
) => { firstViolation?: { index: number; toolName: string; verdict: WorldModelVerdict } } = () => ({});
export const checkSearchRedundancy: (
  conversationId: string,
  command: string,
  workspaceRoot?: string,
) => { redundant: boolean; message?: string } = () => ({ redundant: false });
export const recordInterventionAndMaybeDowngrade: (
  conversationId: string,
  budget: number,
  toolCallId: string,
  toolName: string,
  correlationId: string,
) => void = () => {};
export const recordWorldModelOutcome: (
  conversationId: string,
  toolName: string,
  args: Fields,
  result: string,
  status: 'done' | 'error',
  workspacePath?: string,
) => void = () => {};
export const beginWorldModelTurn: (conversationId: string) => void = () => {};
export const looksMutatingIntent: (prompt: string) => boolean = () => false;
export const extractGoals: (
  prompt: string,
  modelId: string,
  ask: (messages: ApiMessage[], modelId: string, signal?: AbortSignal) => Promise<ChatOnceResult>,
  signal: AbortSignal,
) => Promise<{ subtasks: Fields[] }> = async () => ({ subtasks: [] });
export const recordExtractedGoals: (conversationId: string, subtasks: Fields[]) => void = () => {};
export const runFollowThroughCheck: (turn: {
  conversationId: string;
  correlationId: string;
  workspaceRoot: string;
  maxRounds: number;
  atRoundCap: boolean;
}) => Promise<{ continue: boolean; complaint?: string; systemNote?: string }> = async () => ({ continue: false });

// Skills, of services/extensions.

export const listSkills = (): { id: string; name: string; description?: string; allowedTools?: string[] }[] => [];
export const getSkillContent: (id: string) => string | null = () => null;

// Research, of services/knowledge.

export type ResearchRoute = { kind: 'normal'; content: string } | { kind: 'research'; body: string; depth: string };

export interface ResearchReport {
  filename: string;
  summary: string;
  sourceCount: number;
  acceptedCount: number;
  singleSourceCount: number;
  disputedCount: number;
  providersUsed: string[];
}

export class NoSourcesError extends Error {
  /** What each search provider answered. */
  summary = '';
}

export const readDeepResearchSettings = (): { autoTrigger: boolean; classifierModel?: string } => ({
  autoTrigger: false,
});
export const routeChatTurn: (
  text: string,
  options: { autoTrigger: boolean; planMode: boolean; modelOverride?: string; signal: AbortSignal },
) => Promise<ResearchRoute> = async (text) => ({ kind: 'normal', content: text.trim() });
export const runDeepResearch: (request: {
  question: string;
  depth: string;
  conversationId: string;
  correlationId: string;
  abortSignal: AbortSignal;
}) => Promise<ResearchReport> = () => Promise.reject(new Error('Research is not built yet'));
