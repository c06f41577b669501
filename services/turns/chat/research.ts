// A message may go to deep research instead of an ordinary turn.

import { chat, type DeepResearchOutcome, USER_INTERRUPT } from '#bridge';
import { errorMessage, withinLimit } from '#services/base';
import { emitChatEvent, isPlanModeActive } from '#services/conversations';
import {
  DeepResearchCancelledError,
  NoSourcesError,
  type ResearchRoute,
  routeChatTurn,
  runDeepResearch,
} from '#services/knowledge';
import type { TurnRuntime } from '../ledger/runtime';
import { emitPhase } from '../pipeline/phase';
import { emitDone } from '../rounds/events';
import { saveTurnMessage } from '../rounds/turn';

/**
 * Routing comes before the user's message is stored, so a router that hangs would delay the whole
 * request.
 */
const ROUTING_LIMIT_MS = 30_000;

const NO_SOURCES_NOTICE = [
  'Deep research fallback: the web-search cascade returned no usable sources for this prompt.',
  'Answer from training knowledge ONLY.',
  'Be explicit that web search returned nothing, name any limitations (no recent events, no citations),',
  'and offer to retry with a narrower query or after the user configures a Brave Search / SerpAPI key in Settings → API Keys.',
].join(' ');

/** Null when the router fails or takes too long. */
export async function findRoute(
  typedText: string,
  message: { conversationId: string; correlationId: string; taskModel: string; hasAttachments: boolean },
  stop: AbortSignal,
): Promise<ResearchRoute | null> {
  try {
    // Read inside the try, so a failure here also counts as a failed routing and gives null.
    const planMode = isPlanModeActive(message.conversationId);
    return await withinLimit(ROUTING_LIMIT_MS, stop, (signal) =>
      routeChatTurn(typedText, { ...message, planMode, signal }),
    );
  } catch (error) {
    // Separates a stop from a failure: a stop is thrown on to the caller, while a timeout or a
    // router error falls through to null and the message becomes an ordinary turn.
    stop.throwIfAborted();
    console.error('[chat] research routing decision threw; falling back to normal flow:', error);
    return null;
  }
}

/** False when the model is to answer by itself: nothing was found, or a run failed that the user had not asked for. */
export async function answerByResearch(
  runtime: TurnRuntime,
  model: string,
  { body: question, depth, forced }: ResearchRoute & { kind: 'research' },
): Promise<boolean> {
  const { conversationId, correlationId, signal: abortSignal } = runtime;
  let report: DeepResearchOutcome;
  try {
    report = await runDeepResearch({ question, depth, conversationId, correlationId, taskModel: model, abortSignal });
  } catch (error) {
    // The Cancel button of the run ends its turn as Stop does.
    if (error instanceof DeepResearchCancelledError) runtime.abort(USER_INTERRUPT);
    // Comes before the cases below, so a stopped run neither leaves a notice nor falls back to an
    // ordinary turn.
    abortSignal.throwIfAborted();
    // Missing sources lead to a fallback even when the user forced research, because the notice
    // explains it. Any other error of a forced run is thrown and fails the turn; of an unforced
    // run it is only logged.
    if (error instanceof NoSourcesError) leaveNoSourcesNotice(runtime, model, error);
    else if (forced) throw error;
    else console.warn('[chat] research failed; falling back to normal flow:', errorMessage(error));
    return false;
  }
  // The report is stored first, since the done event carries the saved message.
  const message = saveTurnMessage(runtime, { role: 'assistant', content: formatReport(report), model });
  emitPhase(conversationId, 'done');
  emitDone(message);
  return true;
}

/**
 * Stored as a system message before the caller starts the ordinary turn, so it is in the
 * transcript by the time that turn loads its history. The event tells the interface about the
 * fallback; the turn itself goes on.
 */
function leaveNoSourcesNotice(runtime: TurnRuntime, model: string, { summary }: NoSourcesError): void {
  const content = `${NO_SOURCES_NOTICE}\n\nSearch provider trail:\n${summary}`;
  saveTurnMessage(runtime, { role: 'system', content, model });
  emitChatEvent(chat.onError, {
    conversationId: runtime.conversationId,
    error: 'Research cascade returned no sources — falling back to model knowledge.',
  });
}

function formatReport(report: DeepResearchOutcome): string {
  // With 5, 2 and 1 this reads "5 accepted, 2 single-source, 1 disputed". An empty provider list
  // joins to an empty string, which is why "none" appears below.
  const counts = `${report.acceptedCount} accepted, ${report.singleSourceCount} single-source, ${report.disputedCount} disputed`;
  return [
    report.summary,
    `**Sources:** ${report.sourceCount} (${counts}) · Providers: ${report.providersUsed.join(', ') || 'none'}`,
    `[Open full report](artifact://research/${report.filename})`,
  ].join('\n\n');
}
