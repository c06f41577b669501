// When a task outgrows the model's window, its oldest messages are folded into one summary, without a model call.
// They stay in the database for the transcript; only the model stops seeing them.

import { randomUUID } from 'node:crypto';
import type { ChatCompressedEvent, Message } from '#bridge';
import { cutText } from '#services/base';
import { transaction } from '#services/db';
import { recordEvent } from '#services/event-log';
import { toApiToolCalls } from './api-messages';

/** Compression begins above this share of the window, and folds at least the target share. */
const DEFAULT_COMPRESS_THRESHOLD_PCT = 0.75;
const DEFAULT_COMPRESS_TARGET_PCT = 0.4;
const MIN_REDUCTION_PCT = 0.05;
const CHARS_PER_TOKEN_ESTIMATE = 4;
const EXCERPT_LEN = 120;

export function estimateTokens(characters: number): number {
  return Math.ceil(characters / CHARS_PER_TOKEN_ESTIMATE);
}

/** `history` is the task's live messages as the model would get them. Null when nothing was folded. */
export function compressOldestMessages(
  conversationId: string,
  history: Message[],
  contextWindow: number,
): ChatCompressedEvent | null {
  const folded = selectMessagesToCompress(history, contextWindow);
  if (!folded[0]) return null;
  const summary = buildSummaryText(folded);
  const originalTokens = estimateTokensForMessages(folded);
  const summaryTokens = estimateTokens(summary.length);
  const reductionPct = 1 - summaryTokens / originalTokens;
  if (reductionPct < MIN_REDUCTION_PCT) return null;

  const summaryMessageId = randomUUID();
  const createdAt = Math.max(0, folded[0].timestamp - 1);
  // Not through `saveMessage`: a summary stands before what it folds, is not searched, and leaves the task's age.
  transaction((db) => {
    db.prepare(
      "INSERT INTO messages (id, conversation_id, role, content, created_at) VALUES (?, ?, 'system', ?, ?)",
    ).run(summaryMessageId, conversationId, summary, createdAt);
    const fold = db.prepare('UPDATE messages SET compressed_into = ? WHERE id = ?');
    for (const { id } of folded) fold.run(summaryMessageId, id);
  });

  const compressedCount = folded.length;
  recordEvent({
    type: 'chat.compressed',
    actorKind: 'system',
    conversationId,
    entityKind: 'message',
    entityId: summaryMessageId,
    payload: { compressedCount, originalTokens, summaryTokens, reductionPct: Number(reductionPct.toFixed(3)) },
  });
  return { conversationId, summaryMessageId, compressedCount, reductionPct };
}

/** Never parts calls from their results, and never takes the message being answered. */
function selectMessagesToCompress(history: Message[], contextWindow: number): Message[] {
  const budget = Math.floor(contextWindow * DEFAULT_COMPRESS_THRESHOLD_PCT);
  const target = Math.floor(contextWindow * DEFAULT_COMPRESS_TARGET_PCT);
  const total = estimateTokensForMessages(history);
  if (contextWindow <= 0 || total <= budget) return [];

  const selected: Message[] = [];
  let foldedTokens = 0;
  let summaryTokens = 0;
  const foldedCalls = new Set<string | undefined>();
  const newestUserIndex = history.findLastIndex(({ role }) => role === 'user');
  for (const [index, message] of history.slice(0, Math.max(0, newestUserIndex)).entries()) {
    const isEnough = foldedTokens >= target && total - foldedTokens + summaryTokens <= budget;
    // A steer or a marker may stand between a call and its result.
    if (isEnough && !history.slice(index).some(({ toolCallId }) => foldedCalls.has(toolCallId))) break;
    for (const { id } of toApiToolCalls(message.toolCalls)) foldedCalls.add(id);
    selected.push(message);
    foldedTokens += estimateRowTokens(message);
    summaryTokens += estimateTokens(summaryLine(message).length);
  }
  return selected;
}

function estimateTokensForMessages(messages: Message[]): number {
  return messages.reduce((sum, message) => sum + estimateRowTokens(message), 0);
}

function estimateRowTokens({ content, toolCalls, reasoning = '' }: Message): number {
  const calls = toolCalls ? JSON.stringify(toolCalls) : '';
  return estimateTokens(content.length) + estimateTokens(calls.length) + estimateTokens(reasoning.length);
}

/** The transcript knows a summary by its tag, and reads the count from its first sentence. */
function buildSummaryText(messages: Message[]): string {
  return [
    '<conversation_summary>',
    `Compressed ${messages.length} earlier messages from this conversation.`,
    '',
    ...messages.map(summaryLine),
    '</conversation_summary>',
  ].join('\n');
}

function summaryLine({ role, timestamp, content }: Message): string {
  const time = new Date(timestamp).toISOString().slice(11, 19);
  return `[${role} ${time}]: ${cutText(content.trim().replace(/\s+/g, ' '), EXCERPT_LEN)}`;
}
