/*
 * Exercises the artifact store against a real database: creation, appending, linking to messages,
 * and the mirrors that import content from other sources. A hook gives every test two
 * conversations with messages, so ownership can be tested from both sides. The short helpers fill
 * in valid defaults, and each test overrides just what it is about. Refused writes are followed by
 * row counts or a fresh read, to show that nothing was left behind.
 */
import { beforeEach, expect, test } from 'vitest';
import { sha256Hex } from '#services/base';
import { getDb, legacyArtifactId } from '#services/db';
import { useDatabase } from '#tests/database';
import { createConversation } from '../store/conversations';
import { saveMessage } from '../store/save-message';
import { mirrorEphemeralArtifact, mirrorLegacyResearchArtifact, mirrorMessageDocumentArtifact } from './mirrors';
import { getArtifact, getArtifactRevision, readArtifact } from './read';
import { appendArtifactRevision, createArtifact, linkArtifactToMessage, type NewArtifact } from './store';

useDatabase();
let task: string;
let otherTask: string;

// 'first' and 'second' belong to `task`; 'foreign' belongs to the other conversation and serves
// the cases where a message has the wrong owner.
beforeEach(() => {
  task = createConversation('model').id;
  otherTask = createConversation('model').id;
  for (const id of ['first', 'second']) saveMessage({ id, conversationId: task, role: 'assistant', content: id });
  saveMessage({ id: 'foreign', conversationId: otherTask, role: 'assistant', content: 'foreign' });
});

/**
 * The padded title shows trimming. The content has 3 UTF-16 units but 6 bytes, so a size taken
 * from the string length would be noticed.
 */
const create = (input?: Partial<NewArtifact>) =>
  createArtifact({ artifactType: 'markdown', title: ' Notes ', content: 'é😀', actorKind: 'user', ...input });
const append = (artifactId: string, expectedRevision: number, sourceMessageId?: string) =>
  appendArtifactRevision({ artifactId, expectedRevision, content: 'next', actorKind: 'user', sourceMessageId });
/**
 * `pluck` returns the first column by itself, here a plain number.
 */
const count = (table: string) => getDb().prepare(`SELECT count(*) FROM ${table}`).pluck().get();

test('an artifact starts at revision 1 and grows; a stale writer changes nothing', () => {
  // A fixed creation time lets the full comparison below name exact timestamps.
  const { id } = create({ conversationId: task, provenance: { source: 'test' }, createdAt: 5 });
  const second = append(id, 1, 'first');
  // Three separate refusals: a revision number that is out of date, a message from the other
  // conversation, and an unknown artifact. The second passes the right number, so only its message
  // can be the cause.
  expect(() => append(id, 1)).toThrow('artifact revision conflict: expected 1, current 2');
  expect(() => append(id, 2, 'foreign')).toThrow('source message does not belong to conversation');
  expect(() => append('nothing', 1)).toThrow('unknown artifact: nothing');

  // One revision from creation and one from the successful append; the three failures added none.
  expect(count('artifact_revisions')).toBe(2);
  // Revision 1 is read after revision 2 exists, so its content is still the original while the
  // artifact reports 2 as current. `toEqual` ignores keys that are undefined, which is why the
  // unset fields are not listed.
  expect(readArtifact(id, 1)).toEqual({
    artifact: {
      id,
      conversationId: task,
      sourceKind: 'native',
      artifactType: 'markdown',
      title: 'Notes',
      sandboxPolicy: 'text',
      currentRevision: 2,
      exportMetadata: {},
      provenance: { conversationId: task, messageId: null, source: 'test' },
      createdAt: 5,
      updatedAt: second.createdAt,
    },
    revision: {
      artifactId: id,
      revision: 1,
      content: 'é😀',
      contentSha256: sha256Hex('é😀'),
      sizeBytes: 6,
      actorKind: 'user',
      metadata: {},
      createdAt: 5,
    },
    annotations: [],
  });
  expect(readArtifact(id).revision).toMatchObject({ revision: 2, content: 'next', sourceMessageId: 'first' });
});

test('a refused artifact leaves no row', () => {
  // Each entry spoils an otherwise valid input, and the text beside it is the expected error.
  const refusals: [Partial<NewArtifact>, string][] = [
    [{ artifactType: 'tsx' as never }, 'unsupported artifact type: tsx'],
    [{ title: ' \n' }, 'artifact title is required'],
    [{ sourceMessageId: 'first' }, 'sourceMessageId requires conversationId'],
    [{ conversationId: 'gone' }, 'unknown conversation: gone'],
    [{ conversationId: task, sourceMessageId: 'gone' }, 'unknown source message: gone'],
    [{ conversationId: task, sourceMessageId: 'foreign' }, 'source message does not belong to conversation'],
    [{ actorKind: 'nobody' as never }, 'CHECK constraint failed'],
  ];
  for (const [input, message] of refusals) expect(() => create(input)).toThrow(message);
  // The unknown actor kind is what tests the rollback: the artifact row holds no actor and is
  // inserted first, then the CHECK fails on revision 1, and the transaction takes the row away
  // again.
  expect(count('artifacts')).toBe(0);
});

test('a link adopts an artifact without a task, follows the newest message and refuses another task', () => {
  // A minute ahead of the clock, so that linking, which takes the later of the stored and the
  // current time, must leave `updatedAt` alone.
  const future = Date.now() + 60_000;
  const { id } = create({ createdAt: future });
  linkArtifactToMessage(id, task, 'first');
  expect(getArtifact(id)).toMatchObject({ conversationId: task, sourceMessageId: 'first', updatedAt: future });

  // Revision 2 starts without a message, so the next link has something to fill in.
  append(id, 1);
  linkArtifactToMessage(id, task, 'second');
  expect(() => linkArtifactToMessage(id, otherTask, 'foreign')).toThrow(`artifact cannot be linked to message: ${id}`);
  expect(getArtifact(id)?.sourceMessageId).toBe('second');
  // Revision 1 keeps 'first' although the artifact itself has moved on to 'second'.
  expect([1, 2].map((revision) => getArtifactRevision(id, revision)?.sourceMessageId)).toEqual(['first', 'second']);
});

test('stored metadata that is no object reads as empty', () => {
  const { id } = create();
  // Both values are valid JSON but not objects, so they pass the parser and depend on the fallback
  // to empty fields.
  getDb().exec("UPDATE artifacts SET export_metadata_json = '[1]', provenance_json = 'null'");
  expect(getArtifact(id)?.exportMetadata).toEqual({});
  expect(getArtifact(id)?.provenance).toEqual({});
});

test('each source is mirrored once, under its derived id and with its first content', () => {
  const document = { id: 'd', name: 'page.html', mimeType: 'text/html', sizeBytes: 3, createdAt: 7 };
  // The two ephemeral mirrors keep the content 'old' in both runs, because their ids are derived
  // from a hash of it; other content would be another source.
  const mirrorAll = (content: string) => [
    mirrorMessageDocumentArtifact({ conversationId: task, messageId: 'first', document: { ...document, content } }),
    mirrorLegacyResearchArtifact({ filename: 'report.md', question: '', content }),
    mirrorEphemeralArtifact('html', 'old'),
    mirrorEphemeralArtifact('svg', 'old'),
  ];
  const mirrors = mirrorAll('old');
  // The second run offers new content to the document and the report, and gets back the artifacts
  // of the first run unchanged.
  expect(mirrorAll('new')).toEqual(mirrors);
  expect(mirrors).toMatchObject([
    {
      id: legacyArtifactId('document', 'first:d'),
      artifactType: 'html',
      sandboxPolicy: 'strict-interactive',
      exportMetadata: { legacyDocumentId: 'd', sizeBytes: 3 },
      provenance: { source: 'messages.documents', conversationId: task, messageId: 'first', legacyDocumentId: 'd' },
      createdAt: 7,
    },
    { id: legacyArtifactId('research', 'report.md'), title: 'report.md', exportMetadata: { sizeBytes: 3 } },
    { id: legacyArtifactId('ephemeral', `html:${sha256Hex('old')}`), title: 'Untitled html artifact' },
    { id: legacyArtifactId('ephemeral', `svg:${sha256Hex('old')}`), sandboxPolicy: 'strict-static' },
  ]);
  // The revision's metadata repeats the source named in the artifact's provenance, and its content
  // is that of the first run.
  for (const { id, provenance } of mirrors) {
    expect(readArtifact(id).revision).toMatchObject({ content: 'old', metadata: { importedFrom: provenance.source } });
  }
  expect(() => mirrorEphemeralArtifact('text', 'old')).toThrow('unsupported artifact type: text');
});
