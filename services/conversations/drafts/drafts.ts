/*
 * Keeps the unsent text and attachments of a composer, one row per owner and field. A write
 * resolves the owner and turns the patch into strings, with all checks, before it opens a
 * transaction. A read fills in defaults for missing rows, so an empty field and one never written
 * look the same.
 */
import { ATTACHMENT_KINDS, type ComposerDraft } from '#bridge';
import { isRecord } from '#services/base';
import { getDb, transaction } from '#services/db';
import { getConversation } from '../store/conversations';

const NEW_TASK_OWNER = '__new__';
const MAX_TEXT_CHARS = 2_000_000;
const MAX_ATTACHMENTS = 100;
/**
 * Measured on the serialized array, so names, quotes and escapes count along with the contents.
 */
const MAX_ATTACHMENTS_JSON_CHARS = 64_000_000;

/**
 * The conflict clause needs a unique key over owner and field.
 */
const UPSERT_SQL = `
  INSERT INTO composer_drafts (owner_id, field, value) VALUES (?, ?, ?)
  ON CONFLICT (owner_id, field) DO UPDATE SET value = excluded.value`;

/** The owner is a task, or null for the composer of a task that is not created yet. */
export function readComposerDraft(owner: string | null): ComposerDraft {
  const key = draftOwner(owner);
  const select = getDb()
    .prepare<string[], string>('SELECT value FROM composer_drafts WHERE owner_id = ? AND field = ?')
    .pluck();
  return { text: select.get(key, 'text') ?? '', attachments: JSON.parse(select.get(key, 'attachments') ?? '[]') };
}

/** A field that the patch leaves out stays as it is; an empty one has no row. */
export function writeComposerDraft(owner: string | null, patch: Partial<ComposerDraft>): void {
  const key = draftOwner(owner);
  const values = storedValues(patch);
  transaction((db) => {
    // A field absent from the values is not touched. An empty string deletes the row, which reads
    // back as empty text or an empty list.
    for (const [field, value] of Object.entries(values)) {
      if (value) db.prepare(UPSERT_SQL).run(key, field, value);
      else db.prepare('DELETE FROM composer_drafts WHERE owner_id = ? AND field = ?').run(key, field);
    }
  });
}

/**
 * Only a strict null means the task not created yet. Undefined, or the id of a deleted task,
 * throws instead of falling into that shared draft.
 */
function draftOwner(owner: unknown): string {
  if (owner === null) return NEW_TASK_OWNER;
  if (typeof owner === 'string' && getConversation(owner)) return owner;
  throw new Error('The draft task no longer exists.');
}

function storedValues(patch: unknown): Record<string, string> {
  if (!isRecord(patch)) throw new Error('A draft update is required.');
  const { text, attachments, ...others } = patch;
  if (Object.keys(others).length > 0) throw new Error('Unknown draft field.');
  // Spreading false adds no key, so a field that is undefined counts as left out. An empty text is
  // still defined and gets through, which is how a draft is cleared.
  return {
    ...(text !== undefined && { text: storedText(text) }),
    ...(attachments !== undefined && { attachments: storedAttachments(attachments) }),
  };
}

function storedText(text: unknown): string {
  // The length counts UTF-16 units, so most emoji use up two or more.
  if (typeof text === 'string' && text.length <= MAX_TEXT_CHARS) return text;
  throw new Error('Draft text exceeds the 2 million character limit.');
}

function storedAttachments(attachments: unknown): string {
  if (!Array.isArray(attachments) || attachments.length > MAX_ATTACHMENTS || !attachments.every(isAttachment)) {
    throw new Error('Invalid draft attachments.');
  }
  // An empty list becomes an empty string, not "[]", because the writer deletes a row only for a
  // falsy value.
  const json = attachments.length > 0 ? JSON.stringify(attachments) : '';
  if (json.length > MAX_ATTACHMENTS_JSON_CHARS) {
    throw new Error('Draft attachments exceed the 64 million character limit.');
  }
  return json;
}

function isAttachment(value: unknown): boolean {
  return (
    isRecord(value) &&
    typeof value.name === 'string' &&
    typeof value.content === 'string' &&
    ATTACHMENT_KINDS.some((kind) => kind === value.kind)
  );
}
