// A message may go to deep research instead of an ordinary turn.

import { chat } from '#bridge';
import { untilAborted, withinLimit } from '#services/base';
import { emitChatEvent, isPlanModeActive } from '#services/conversations';
import type { TurnRuntime } from '../ledger/runtime';
import { emitPhase } from '../pipeline/phase';
import { emitDone } from '../rounds/events';
import { saveTurnMessage } from '../rounds/turn';
import {
  NoSourcesError,
  type ResearchReport,
  type ResearchRoute,
  readDeepResearchSettings,
  routeChatTurn,
  runDeepResearch,
} from '../unbuilt-domains';

const ROUTING_LIMIT_MS = 30_000;

const NO_SOURCES_NOTICE = [
  'Deep research fallback: the web-search cascade returned no usable sources for this prompt.',
  'Answer from training knowledge only, and say plainly that web search returned nothing.',
  'Name the limits of such an answer: no recent events, no citations.',
  'Offer to retry with a narrower query, or after the user configures a Brave Search or SerpAPI key in Settings → API Keys.',
].join(' ');

/** Null when the router fails or takes too long. */
export async function findRoute(
  conversationId: string,
  text: string,
  stop: AbortSignal,
): Promise<ResearchRoute | null> {
  try {
    const { autoTrigger, classifierModel: modelOverride } = readDeepResearchSettings();
    const planMode = isPlanModeActive(conversationId);
    return await withinLimit(ROUTING_LIMIT_MS, stop, (signal) =>
      routeChatTurn(text, { autoTrigger, planMode, modelOverride, signal }),
    );
  } catch (error) {
    stop.throwIfAborted();
    console.error('[chat] research routing decision threw; falling back to normal flow:', error);
    return null;
  }
}

/** False when nothing was found: a notice then tells the model to answer by itself. */
export async function answerByResearch(
  runtime: TurnRuntime,
  model: string,
  { body: question, depth }: ResearchRoute & { kind: 'research' },
): Promise<boolean> {
  const { conversationId, correlationId, signal: abortSignal } = runtime;
  try {
    const research = runDeepResearch({ question, depth, conversationId, correlationId, abortSignal });
    const report = await untilAborted(research, abortSignal);
    const message = saveTurnMessage(runtime, { role: 'assistant', content: formatReport(report), model });
    emitPhase(conversationId, 'done');
    emitDone(message);
    return true;
  } catch (error) {
    if (!(error instanceof NoSourcesError)) throw error;
    const content = `${NO_SOURCES_NOTICE}\n\nSearch provider trail:\n${error.summary}`;
    saveTurnMessage(runtime, { role: 'system', content, model });
    emitChatEvent(chat.onError, {
      conversationId,
      error: 'Research cascade returned no sources — falling back to model knowledge.',
    });
    return false;
  }
}

function formatReport(report: ResearchReport): string {
  const counts = `${report.acceptedCount} accepted, ${report.singleSourceCount} single-source, ${report.disputedCount} disputed`;
  return [
    report.summary,
    `**Sources:** ${report.sourceCount} (${counts}) · Providers: ${report.providersUsed.join(', ') || 'none'}`,
    `[Open full report](artifact://research/${report.filename})`,
  ].join('\n\n');
}
