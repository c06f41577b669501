/*
 * Writes the user message that a fork opens with and records how the seed got in. A seed within
 * the budget is placed whole inside a seed_context element. A longer one is attached as a document
 * and replaced by a notice, or cut when attaching fails. The SeedTurn built along the way carries
 * the text for the message and the figures for the event.
 */
import { randomUUID } from 'node:crypto';
import { DEFAULT_APP_SETTINGS } from '#bridge';
import { asPositiveInt, cutText, errorMessage } from '#services/base';
import { recordEvent } from '#services/event-log';
import { readSetting } from '#services/settings';
import { saveMessage } from '../store/save-message';
import type { ForkParams } from './request';
import { attachSeedAsRagDocument } from './seed-document';

/**
 * Serves only the estimate in the notice. Whether a seed fits is decided in characters.
 */
const CHARS_PER_TOKEN = 4;

interface SeedTurn {
  body: string;
  /** The seed did not fit: it was attached as a document, or cut. */
  truncated: boolean;
  /**
   * Size of the whole seed in UTF-8, also when only a part of it was kept.
   */
  seedBytes: number;
  /**
   * The budget in characters, so it cannot be compared directly with seedBytes.
   */
  threshold: number;
  attachedDocumentId?: string;
}

/** Saves the fork's first message, which hands the model the chosen context. */
export function saveSeedTurn(conversationId: string, params: ForkParams, seed: string): void {
  const turn = seedTurnBody(conversationId, params, seed);
  saveMessage({ id: randomUUID(), conversationId, role: 'user', content: turn.body });
  emitSeedEvent(conversationId, params, turn);
}

function seedTurnBody(conversationId: string, params: ForkParams, seed: string): SeedTurn {
  const budget = asPositiveInt(readSetting('safeSeedLength')) ?? DEFAULT_APP_SETTINGS.safeSeedLength;
  // A seed exactly as long as the budget still fits: with a budget of 100, 100 characters go
  // inline and 101 do not.
  const turn = { truncated: seed.length > budget, seedBytes: Buffer.byteLength(seed), threshold: budget };
  if (!turn.truncated) return { ...turn, body: buildSeedTurn(params, seed) };
  // attachText throws while no document collections are registered. Catching that here lets the
  // fork keep the start of its seed instead of failing after its conversation was created.
  try {
    const attachedDocumentId = attachSeedAsRagDocument(conversationId, params, seed);
    // Rounded up: 101 characters give 25.25, reported as 26 tokens.
    const size = `${Math.ceil(seed.length / CHARS_PER_TOKEN)} estimated tokens, ${seed.length} chars`;
    const notice = `Seed attached as document (${size}). Inline seed budget is ${budget} chars.`;
    return { ...turn, body: buildSeedTurn(params, notice), attachedDocumentId };
  } catch (error) {
    const notice = `[Seed truncated at ${budget} chars because RAG attachment failed: ${errorMessage(error)}]`;
    // The notice is added after the cut, so the body may be longer than the budget.
    return { ...turn, body: buildSeedTurn(params, `${cutText(seed, budget)}\n\n${notice}`) };
  }
}

function buildSeedTurn({ sourceConversationId, seedKind, sourceMessageId }: ForkParams, content: string): string {
  const origin = `source="${escapeAttr(sourceConversationId)}" kind="${seedKind}"`;
  const message = sourceMessageId ? ` from_message_id="${escapeAttr(sourceMessageId)}"` : '';
  return `<seed_context ${origin}${message}>\n${content.trim()}\n</seed_context>`;
}

/**
 * The ampersand goes first. Replaced last, it would escape the other results again and turn &quot;
 * into &amp;quot;.
 */
function escapeAttr(value: string): string {
  return value.replaceAll('&', '&amp;').replaceAll('"', '&quot;').replaceAll('<', '&lt;').replaceAll('>', '&gt;');
}

/**
 * An attached and a cut seed both count as truncated. They differ in the entity: the document when
 * there is one, otherwise the conversation.
 */
function emitSeedEvent(conversationId: string, { seedKind }: ForkParams, turn: SeedTurn): void {
  const { truncated, seedBytes, threshold, attachedDocumentId } = turn;
  recordEvent({
    type: truncated ? 'conversation.seed.truncated' : 'conversation.seed.attached',
    actorKind: 'user',
    severity: truncated ? 'warning' : 'info',
    conversationId,
    entityKind: attachedDocumentId ? 'rag-document' : 'conversation',
    entityId: attachedDocumentId ?? conversationId,
    payload: { conversationId, seedKind, seedBytes, threshold: truncated ? threshold : undefined, attachedDocumentId },
    redaction: 'metadata',
  });
}
