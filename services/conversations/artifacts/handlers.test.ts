/*
 * Drives the artifact handlers through bridge calls on a test database and follows edit proposals
 * and annotations from the request to what is stored. Each test begins with one HTML artifact,
 * `page`, at revision 1; proposals and notes are made against it, and reading it back shows what
 * was kept. Expected refusals carry the `Error: ` prefix that String puts before an error's
 * message.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { type ArtifactAnnotationInput, type ArtifactEditInput, artifact } from '#bridge';
import { closeDb, getDb } from '#services/db';
import { useDatabase } from '#tests/database';
import { registerArtifactHandlers } from './handlers';
import { createArtifact } from './store';

const desktop = useDatabase();
const USER = { actorKind: 'user', actorId: 'local-user' };

beforeEach(() => {
  registerArtifactHandlers();
  // The emoji takes two UTF-16 units, so the content has length 5 and offset 4 falls inside a
  // character.
  createArtifact({ id: 'page', artifactType: 'html', title: 'Page', content: 'abc😀', actorKind: 'assistant' });
  // From here on the clock moves by one millisecond at each reading, so writes in quick succession
  // do not share a time and their order stays clear.
  let now = Date.now();
  vi.spyOn(Date, 'now').mockImplementation(() => ++now);
});
// Puts the real clock back, so that the mocked one does not outlast its test.
afterEach(() => vi.restoreAllMocks());

const read = (revision?: number) => desktop.call(artifact.read, 'page', revision);
const accept = (id: string) => desktop.call(artifact.acceptEdit, id);
const reject = (id: string) => desktop.call(artifact.rejectEdit, id);

/**
 * The default edit is an insertion: with start and end both 2 nothing is cut, and 'abc😀' becomes
 * 'abXc😀'.
 */
function propose(changes?: Partial<ArtifactEditInput>) {
  const edit = { artifactId: 'page', baseRevision: 1, startOffset: 2, endOffset: 2, replacement: 'X' };
  return desktop.call(artifact.proposeEdit, { ...edit, ...changes });
}

/**
 * The default body has blanks on both sides, so a stored `note` shows that it was trimmed.
 */
function annotate(changes?: Partial<ArtifactAnnotationInput>) {
  return desktop.call(artifact.annotate, { artifactId: 'page', revision: 1, body: ' note ', ...changes });
}

test('proposals are decided once, and a conflict outlives the error that reports it', async () => {
  // The input claims the assistant as its author, which needs the cast; the USER expected below
  // shows that the claim is dropped.
  const insertion = await propose({ rationale: ' why ', actorKind: 'assistant' } as object);
  // Offsets 0 to 2 with an empty replacement cut 'ab', so an empty string counts as a given
  // replacement, while a blank rationale is left out.
  const deletion = await propose({ startOffset: 0, replacement: '', rationale: ' ' });
  const unwanted = await propose();
  expect(insertion).toMatchObject({ proposedContent: 'abXc😀', rationale: 'why', status: 'pending', ...USER });
  expect(deletion.proposedContent).toBe('c😀');
  expect(deletion).not.toHaveProperty('rationale');

  expect((await reject(unwanted.id)).status).toBe('rejected');
  expect(await accept(insertion.id)).toMatchObject({
    proposal: { status: 'accepted', acceptedRevision: 2 },
    revision: { content: 'abXc😀', metadata: { editProposalId: insertion.id, proposedBy: 'user' }, ...USER },
  });
  // All three proposals were based on revision 1. Accepting the insertion made revision 2 current,
  // so the deletion no longer fits its base.
  await expect(accept(deletion.id)).rejects.toThrow('Error: artifact revision conflict: expected 1, current 2');
  await expect(accept(unwanted.id)).rejects.toThrow('Error: artifact edit proposal is rejected');
  await expect(reject(insertion.id)).rejects.toThrow('Error: artifact edit proposal is accepted');
  await expect(reject('gone')).rejects.toThrow('Error: unknown artifact edit proposal: gone');

  // Reading through a reopened database proves that the conflict was really written and not rolled
  // back with the acceptance that failed.
  closeDb();
  // Proposals come newest first, the reverse of the order in which they were made above.
  expect(await read()).toMatchObject({
    revision: { revision: 2 },
    proposals: [{ status: 'rejected' }, { status: 'conflict' }, { status: 'accepted' }],
  });
});

test('an acceptance that cannot be recorded leaves no revision', async () => {
  const { id } = await propose();
  // RAISE(IGNORE) makes SQLite skip the update without an error, so the proposal cannot become
  // accepted. The reads below check that revision 2 does not stay behind either.
  getDb().exec('CREATE TRIGGER lost BEFORE UPDATE ON artifact_edit_proposals BEGIN SELECT RAISE(IGNORE); END');
  await expect(accept(id)).rejects.toThrow('artifact edit proposal changed concurrently');
  await expect(read(2)).rejects.toThrow('Error: unknown artifact revision: page@2');
  expect(await read()).toMatchObject({ artifact: { currentRevision: 1 }, proposals: [{ status: 'pending' }] });
});

test('annotations stay with their revision, oldest first', async () => {
  // The first range, 3 to 5, covers exactly the emoji. The second note names an author of its own,
  // which USER must replace.
  const notes = [await annotate({ startOffset: 3, endOffset: 5 }), await annotate({ actorId: 'model' } as object)];
  expect(notes).toMatchObject([{ body: 'note', startOffset: 3, endOffset: 5, status: 'open' }, USER]);
  // Accepting an edit makes revision 2 current, so a read without a number finds no notes, while
  // revision 1 still has both.
  await accept((await propose()).id);
  expect((await read()).annotations).toEqual([]);
  expect((await read(1)).annotations).toEqual(notes);
});

test('a refused request says why and stores nothing', async () => {
  // Each request is wrapped in a function so that it starts only when its turn comes; started
  // together, later rejections could go unhandled while the first is awaited. Sizes are in bytes:
  // 8193 times 'é' makes 16,386, just over the rationale's 16,384.
  const refusals: [() => Promise<unknown>, string][] = [
    [() => desktop.call(artifact.read, ' '), 'artifactId is required'],
    [() => desktop.call(artifact.read, 'gone'), 'unknown artifact: gone'],
    [() => read(0), 'revision must be a positive integer'],
    [() => propose({ baseRevision: 2 }), 'artifact revision not found'],
    [() => propose({ replacement: undefined }), 'artifact edit replacement is required'],
    [() => propose({ rationale: 'é'.repeat(8193) }), 'artifact edit rationale exceeds 16384 bytes'],
    [() => propose({ startOffset: 0.5 }), 'artifact edit range must use integer offsets'],
    [() => propose({ endOffset: 6 }), 'artifact edit range is outside the revision'],
    [() => propose({ endOffset: 4 }), 'artifact edit range must not split a character'],
    [() => propose({ startOffset: 4, endOffset: 5 }), 'artifact edit range must not split a character'],
    [() => propose({ replacement: ' http://a' }), 'HTML external URLs are not allowed'],
    [() => annotate({ revision: 2 }), 'artifact revision not found'],
    [() => annotate({ body: undefined }), 'annotation body is required'],
    [() => annotate({ body: 'a'.repeat(16_385) }), 'annotation body exceeds 16384 bytes (got 16385)'],
    [() => annotate({ startOffset: 0 }), 'annotation range must be complete'],
    [() => annotate({ startOffset: 0, endOffset: 6 }), 'annotation range is outside the revision'],
    [() => annotate({ startOffset: 2, endOffset: 1 }), 'annotation range is outside the revision'],
  ];
  for (const [request, message] of refusals) await expect(request()).rejects.toThrow(new Error(`Error: ${message}`));
  expect(await read()).toMatchObject({ annotations: [], proposals: [] });
});
