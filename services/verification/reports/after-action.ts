// Explains afterwards what happened in one task. It is computed from what is stored, and changes nothing.

import {
  type AfterActionCounts,
  type AfterActionProof,
  type AfterActionReport,
  type AfterActionTimelineItem,
  type AfterActionToolItem,
  afterAction,
  type EventRecord,
  type Message,
  type MessageRole,
  type ProofReceipt,
  type ProofReceiptItem,
  type ReceiptStatus,
  type ToolCallRecord,
} from '#bridge';
import { handle, requiredText } from '#services/base';
import { getConversation, getMessages } from '#services/conversations';
import { listEvents } from '#services/event-log';
import { toolRegistry } from '#services/tools';
import { listChangeContracts } from '../proof/contract-store';
import { listProofReceipts } from '../proof/receipts';
import { findCauses } from './causes';
import { preview, summarizeEvent } from './previews';
import { countOpenCorrelations, ofType, tallyWorldModelEvents } from './tallies';

/**
 * Limits on what is read. The counts of events and tool calls in the report cover only this much,
 * so they stop rising in a long conversation.
 */
const READ = { events: 1000, toolCalls: 500 };
/**
 * Limits on what the report lists, applied to what was read.
 */
const SHOWN = { events: 120, toolCalls: 40, receipts: 20, contracts: 5, reviews: 3, reviewLines: 8 };
const MESSAGE_PREVIEW_CHARS = 420;
/**
 * A review line counts as evidence if it contains one of these phrases, in upper or lower case.
 */
const REVIEW_EVIDENCE = /checked failure modes|checked risks|evidence consulted|unchecked gaps/i;

export function registerAfterActionHandlers(): void {
  handle(afterAction.get, (id) => buildAfterActionReport(requiredText(id, 'conversationId')));
}

/**
 * Reads the conversation, its messages, events and tool calls once, then derives every section
 * from these same lists. `findCauses` comes after the counts, the proof state and the world model
 * tally because it draws on all three.
 */
function buildAfterActionReport(conversationId: string): AfterActionReport {
  const conversation = getConversation(conversationId);
  if (!conversation) throw new Error('conversation not found');
  const messages = getMessages(conversationId);
  // Asks for the newest events and then turns them round. Ascending order with a limit would keep
  // the oldest ones instead. The code below relies on oldest first when it takes the latest from
  // the end.
  const events = listEvents({ conversationId, order: 'desc', limit: READ.events }).reverse();
  const calls = toolRegistry.getCallsForConversation(conversationId, READ.toolCalls);

  const counts = count(messages, events, calls);
  const proof = proofState(conversationId, messages, events);
  const worldModel = tallyWorldModelEvents(events);
  // Takes the first match, as `recentTools` takes the first 40, so `calls` must run from newest to
  // oldest for both to be recent.
  const latestFailedCall = calls.find(({ status }) => status === 'error');
  return {
    conversationId,
    title: conversation.title,
    model: conversation.model,
    generatedAt: Date.now(),
    createdAt: conversation.createdAt,
    updatedAt: conversation.updatedAt,
    counts,
    latestUserPrompt: latestText(messages, 'user'),
    latestAssistantText: latestText(messages, 'assistant'),
    causes: findCauses({
      counts,
      proof,
      worldModel,
      latestFailedCall,
      openCorrelations: countOpenCorrelations(events),
    }),
    timeline: events.slice(-SHOWN.events).map(timelineItem),
    recentTools: calls.slice(0, SHOWN.toolCalls).map(toolItem),
    proof,
    worldModel,
  };
}

/**
 * The groups may overlap: an assistant turn with blank text and a tool call counts both as empty
 * and as a tool request.
 */
function count(messages: Message[], events: EventRecord[], calls: ToolCallRecord[]): AfterActionCounts {
  const replies = ofRole(messages, 'assistant');
  return {
    messages: messages.length,
    userPrompts: ofRole(messages, 'user').length,
    assistantTurns: replies.length,
    emptyAssistantTurns: replies.filter(({ content }) => !content.trim()).length,
    toolRequestTurns: replies.filter(({ toolCalls }) => toolCalls?.length).length,
    toolResults: ofRole(messages, 'tool').length,
    events: events.length,
    toolCalls: calls.length,
    toolErrors: calls.filter(({ status }) => status === 'error').length,
    toolDenied: calls.filter(({ status }) => status === 'denied').length,
    chatErrors: ofType(events, 'chat.error').length,
    modelRequestsStarted: ofType(events, 'model.request.started').length,
    modelRequestsCompleted: ofType(events, 'model.request.completed').length,
    modelRequestsFailed: ofType(events, 'model.request.failed').length,
    approvals: ofType(events, 'tool.call.approved', 'tool.call.denied').length,
  };
}

function proofState(conversationId: string, messages: Message[], events: EventRecord[]): AfterActionProof {
  // The failed and skipped commands below come from these 20 receipts at most, while the gate
  // counts come from all events that were read.
  const receipts = listProofReceipts({ conversationId, limit: SHOWN.receipts });
  // Keeps duplicates: a command that failed in two receipts is listed twice.
  const commandsThat = (wanted: ReceiptStatus) =>
    receipts.filter(({ status }) => status === wanted).map(({ command }) => command);
  const gateFailures = ofType(events, 'proof.gate.failed');
  // The latest gate failure is the last one, as events run from oldest to newest. An empty reason
  // is turned into undefined, so the field counts as absent.
  return {
    activeContracts: listChangeContracts({ conversationId, status: 'active', limit: SHOWN.contracts }),
    gatePassed: ofType(events, 'proof.gate.passed').length,
    gateFailed: gateFailures.length,
    gateWaived: ofType(events, 'proof.gate.waived').length,
    latestFailureReason: preview(gateFailures.at(-1)?.payload.reason) || undefined,
    receipts: receipts.map(proofReceiptItem),
    failedCommands: commandsThat('failed'),
    skippedCommands: commandsThat('skipped'),
    reviewerCheckedModes: extractReviewerCheckedModes(messages),
  };
}

function extractReviewerCheckedModes(messages: Message[]): string[] {
  const reviews = ofRole(messages, 'assistant').filter(({ stage }) => stage === 'reviewer');
  // The last three reviews are joined into one list of lines, so the limit on lines holds for them
  // together and not for each.
  const lines = reviews.slice(-SHOWN.reviews).flatMap(({ content }) => content.split('\n'));
  // Filtering comes before the cut. The other way round, the last eight lines might hold no
  // evidence at all.
  return lines
    .filter((line) => REVIEW_EVIDENCE.test(line))
    .slice(-SHOWN.reviewLines)
    .map((line) => line.trim());
}

function latestText(messages: Message[], role: MessageRole): string | undefined {
  // Skips blank messages, such as a reply that only calls tools, and gives undefined if no message
  // of the role has text.
  const latest = ofRole(messages, role).findLast(({ content }) => content.trim());
  return latest && preview(latest.content, MESSAGE_PREVIEW_CHARS);
}

function ofRole(messages: Message[], wanted: MessageRole): Message[] {
  return messages.filter(({ role }) => role === wanted);
}

/**
 * The payload is not passed on; only the summary made from the event tells of it.
 */
function timelineItem(event: EventRecord): AfterActionTimelineItem {
  const { id, createdAt: at, type, severity, correlationId } = event;
  return { id, at, type, severity, summary: summarizeEvent(event), correlationId };
}

function toolItem({
  id,
  name,
  status,
  startedAt,
  durationMs,
  args,
  result,
  error,
}: ToolCallRecord): AfterActionToolItem {
  // An empty preview becomes undefined, so a call without result or error shows none. The preview
  // of the arguments has no such fallback.
  const [resultPreview, errorPreview] = [result, error].map((text) => preview(text) || undefined);
  return { id, name, status, startedAt, durationMs, argsPreview: preview(args), resultPreview, errorPreview };
}

/**
 * Leaves out the output previews and hashes, and hands on `parsedMetrics` under the name
 * `metrics`.
 */
function proofReceiptItem(receipt: ProofReceipt): ProofReceiptItem {
  const { id, kind, status, command, finishedAt, durationMs, exitCode, contractId, parsedMetrics: metrics } = receipt;
  return { id, kind, status, command, finishedAt, durationMs, exitCode, contractId, metrics };
}
