/*
 * Checks that composer drafts are stored per owner and field, and that a refused patch leaves no
 * row behind. Values at the limits and just beyond them are both tried, and row counts show what
 * is really stored.
 */
import { expect, test } from 'vitest';
import type { ComposerAttachment } from '#bridge';
import { closeDb } from '#services/db';
import { useDatabase } from '#tests/database';
import { countRows, newTask } from '#tests/transcripts';
import { readComposerDraft, writeComposerDraft } from './drafts';

useDatabase();

const FILE = { name: 'a.txt', kind: 'text', content: 'A', size: 1 } as ComposerAttachment;

test('each owner has a draft that is patched field by field', () => {
  const task = newTask();
  const longest = 'x'.repeat(2_000_000);
  writeComposerDraft(task, { text: 'first', attachments: [FILE] });
  writeComposerDraft(task, { text: 'second' });
  writeComposerDraft(task, {});
  writeComposerDraft(null, { text: longest });
  // With the database closed, the reads below have to come from what was stored.
  closeDb();
  expect(readComposerDraft(task)).toEqual({ text: 'second', attachments: [FILE] });
  expect(readComposerDraft(null)).toEqual({ text: longest, attachments: [] });

  writeComposerDraft(task, { text: '' });
  expect(readComposerDraft(task)).toEqual({ text: '', attachments: [FILE] });
  writeComposerDraft(task, { attachments: [] });
  // Emptying both fields removed both rows of the task; the one left is the text of the null
  // owner.
  expect(countRows('composer_drafts')).toBe(1);
});

test('a patch that is refused writes nothing', () => {
  const text = 'kept out';
  // Most patches pair a bad field with a valid text, so the final count of zero also proves that
  // the good half was not written. In the last one the content alone has 64,000,000 characters,
  // and the JSON around it exceeds the limit.
  const refusals: [patch: unknown, message: string][] = [
    [[], 'A draft update is required.'],
    [{ text, cursor: 1 }, 'Unknown draft field.'],
    [{ text: 'x'.repeat(2_000_001) }, 'Draft text exceeds the 2 million character limit.'],
    [{ text: null }, 'Draft text exceeds the 2 million character limit.'],
    [{ text, attachments: Array(101).fill(FILE) }, 'Invalid draft attachments.'],
    [{ text, attachments: [{ ...FILE, kind: 'video' }] }, 'Invalid draft attachments.'],
    [{ text, attachments: [{ ...FILE, content: 1 }] }, 'Invalid draft attachments.'],
    [{ text, attachments: [{ ...FILE, content: 'x'.repeat(64_000_000) }] }, 'exceed the 64 million character limit.'],
  ];
  for (const [patch, message] of refusals) expect(() => writeComposerDraft(null, patch as never)).toThrow(message);
  // The key used internally for the null owner is refused when passed as a string, as is
  // undefined.
  for (const owner of ['gone', '__new__', undefined]) {
    expect(() => writeComposerDraft(owner as string, { text })).toThrow('The draft task no longer exists.');
  }
  expect(countRows('composer_drafts')).toBe(0);
});
