// What a turn asks of the domains that are not built yet. Each answer is the one that the domain gives when it is
// switched off, and goes away when the domain arrives.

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
