// A write to GitHub runs under a key that the model chooses, so that a repeated call does not write twice.

import { errorMessage } from '#services/base';
import { getDb } from '#services/db';
import { isOutcomeUnknown } from '../github/connection/request';

const KEY_RE = /^[\w.:-]{8,200}$/;

/** `target` says what the write aims at. All tasks share the keys, and models tend to choose the same ones. */
export async function runIdempotentReviewAction(key: string, target: string, write: () => Promise<unknown>) {
  if (!KEY_RE.test(key)) throw new Error('invalid idempotency key');
  if (!claim(key, target)) return { replayed: true, result: storedResult(key, target) };

  const result = await write().catch((error) => {
    if (isOutcomeUnknown(error)) {
      throw new Error(
        `${errorMessage(error)}. The write may have happened: check the pull request before you repeat it under a new key.`,
      );
    }
    getDb().prepare("DELETE FROM pr_review_action_receipts WHERE idempotency_key = ? AND status = 'pending'").run(key);
    throw error;
  });
  getDb()
    .prepare(
      "UPDATE pr_review_action_receipts SET status = 'done', result_json = ?, completed_at = ? WHERE idempotency_key = ?",
    )
    .run(JSON.stringify(result), Date.now(), key);
  return { replayed: false, result };
}

/** Whoever inserts the receipt may write. */
function claim(key: string, target: string): boolean {
  const sql = `INSERT INTO pr_review_action_receipts (idempotency_key, target, status, created_at)
    VALUES (?, ?, 'pending', ?) ON CONFLICT DO NOTHING`;
  return getDb().prepare(sql).run(key, target, Date.now()).changes === 1;
}

function storedResult(key: string, target: string): unknown {
  const receipt = getDb()
    .prepare<[string], { target: string; json: string | null }>(
      "SELECT target, result_json AS json FROM pr_review_action_receipts WHERE idempotency_key = ? AND status = 'done'",
    )
    .get(key);
  if (!receipt?.json) throw new Error('review action with this idempotency key is still pending');
  if (receipt.target !== target) throw new Error('idempotency key was already used for another write');
  return JSON.parse(receipt.json);
}
