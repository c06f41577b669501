// Research or an ordinary turn? The cheapest test that settles it decides: a prefix, the text, and last a model.

import type { ResearchDepth } from '#bridge';
import type { ResearchContext } from '../sources/ask-model';
import { readDeepResearchSettings } from '../sources/settings';
import { classifyResearchIntent } from './classifier';
import { depthFromLength, parseResearchPrefix, prefilterResearch } from './prefilter';

const MIN_CONFIDENCE = 0.6;

/** `body` is the trimmed message without its prefix. A forced run is one that the user asked for by name. */
export type ResearchRoute = { body: string; reason: string } & (
  | { kind: 'normal' }
  | { kind: 'research'; depth: ResearchDepth; forced: boolean }
);

interface RouteOptions extends ResearchContext {
  planMode: boolean;
  /** Research reads the web and not the attachments, so it would miss what the question is about. */
  hasAttachments: boolean;
}

export async function routeChatTurn(typedText: string, options: RouteOptions): Promise<ResearchRoute> {
  const { autoTrigger, depthTier } = readDeepResearchSettings();
  const { verb, body } = parseResearchPrefix(typedText);
  const normal = (reason: string): ResearchRoute => ({ kind: 'normal', body, reason });
  const research = (reason: string, depth: ResearchDepth): ResearchRoute => ({
    kind: 'research',
    body,
    reason,
    depth: depthTier === 'auto' ? depth : depthTier,
    forced: verb === 'force',
  });

  if (verb === 'suppress') return normal('user supplied --no-research prefix');
  if (verb === 'force') return research('user supplied /research prefix', depthFromLength(body));
  if (!autoTrigger) return normal('autoTrigger off');
  if (options.hasAttachments) return normal('has attachments');

  const { decision, reason } = prefilterResearch(body, options.planMode);
  if (decision === 'skip') return normal(reason);

  const intent = await classifyResearchIntent(body, options);
  if (!intent) return normal('classifier returned no usable output');
  const isSure = intent.shouldResearch && intent.confidence >= MIN_CONFIDENCE;
  return isSure ? research(intent.reason, intent.depth) : normal(intent.reason);
}
