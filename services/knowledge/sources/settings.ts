import { RESEARCH_DEPTHS, type ResearchDepth } from '#bridge';
import { asString, listOf, trimmedText } from '#services/base';
import { ALL_WEB_SEARCH_PROVIDERS } from '#services/providers';
import { readSetting } from '#services/settings';

const DEFAULT_PROVIDER_CASCADE = ['tavily', 'brave', 'serpapi', 'wikipedia', 'duckduckgo'];

interface DeepResearchSettings {
  /** The search providers, in the order in which they are asked. */
  providerCascade: string[];
  /** Whether a message may go to research without "/research". */
  autoTrigger: boolean;
  /** With "auto", the depth of a run from the chat depends on the question. */
  depthTier: ResearchDepth | 'auto';
  /** For every step but the writing of the report. */
  classifierModel?: string;
  synthesizerModel?: string;
}

/** No page writes these settings: they hold what the user put into the file. */
export function readDeepResearchSettings(): DeepResearchSettings {
  const stored = readSetting('deepResearch');
  const providers = listOf(stored.providerCascade)
    .map(trimmedText)
    .filter((id) => ALL_WEB_SEARCH_PROVIDERS.some((provider) => provider.id === id));
  return {
    providerCascade: providers.length > 0 ? providers : DEFAULT_PROVIDER_CASCADE,
    autoTrigger: stored.autoTrigger !== false,
    depthTier: asDepth(stored.depthTier) ?? 'auto',
    classifierModel: asString(stored.classifierModel),
    synthesizerModel: asString(stored.synthesizerModel),
  };
}

export function asDepth(value: unknown): ResearchDepth | undefined {
  return RESEARCH_DEPTHS.find((depth) => depth === value);
}
