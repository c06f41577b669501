/*
 * Checks that an edit based on an outdated revision is refused, and that this verdict is stored.
 * The artifact is written straight into the database, which is closed again before the program
 * opens the same folder; a second launch then reads what the first one left.
 */
import { expect, test } from 'vitest';
import { artifact } from '#bridge';
import { mirrorLegacyResearchArtifact } from '#services/conversations';
import { closeDb } from '#services/db';
import { useDatabase } from '../kit/database';
import { launchProgram } from '../kit/running';

/** Prepares the user-data folder for the program. */
const folder = useDatabase();

test('of two proposals on one revision the second ends in a conflict, which outlasts a restart', async () => {
  const { id: artifactId } = mirrorLegacyResearchArtifact({ filename: 'report.md', content: 'Draft report' });
  closeDb();

  const { call, ask, stop } = await launchProgram({ userData: folder.userData });
  // Offsets 0 to 5 cover `Draft`, the end being exclusive, so the first edit gives `Final report`.
  // Both proposals name revision 1, which is outdated once the first is accepted.
  const range = { artifactId, baseRevision: 1, startOffset: 0, endOffset: 5 };
  const first = await call(artifact.proposeEdit, { ...range, replacement: 'Final' });
  const second = await call(artifact.proposeEdit, { ...range, replacement: 'Short' });
  const { revision } = await call(artifact.acceptEdit, first.id);
  expect(revision).toMatchObject({ revision: 2, content: 'Final report' });
  expect(await ask(artifact.acceptEdit, second.id)).toEqual({
    success: false,
    error: 'Error: artifact revision conflict: expected 1, current 2',
  });
  const note = await call(artifact.annotate, { artifactId, revision: 2, body: 'Good.' });
  await stop();

  const again = await launchProgram({ userData: folder.userData });
  const read = await again.call(artifact.read, artifactId, undefined);
  expect(read).toMatchObject({ revision, annotations: [note] });
  expect(read.proposals.find(({ id }) => id === second.id)?.status).toBe('conflict');
  // The refusal now rests on the stored status, hence the different message.
  expect(await again.ask(artifact.acceptEdit, second.id)).toEqual({
    success: false,
    error: 'Error: artifact edit proposal is conflict',
  });
});
