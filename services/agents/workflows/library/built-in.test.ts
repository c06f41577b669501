// The scripts in resources/workflows, run on real memory files.

import { expect, test } from 'vitest';
import { listMemoryFiles, writeMemoryFile } from '#services/conversations';
import { getAskUserRuntime } from '#services/tools';
import { useDatabase } from '#tests/database';
import { type Reply, useProvider } from '#tests/provider';
import { getWorkflow } from './library';
import { startWorkflow } from './start';

// Registers the database and the provider for the tests below, which queue model replies with
// provider.script and later look at what was asked in provider.chats.
useDatabase();
const provider = useProvider();

const json = (value: object) => JSON.stringify(value);
/**
 * Keyed by name, so the order of the listing does not count, and trimmed, so neither does white
 * space around a text.
 */
const bodies = () => Object.fromEntries(listMemoryFiles().map(({ name, body }) => [name, body.trim()]));

/**
 * Writing under a name that exists replaces its body, which a test below uses to play an edit by
 * the user.
 */
function remember(notes: Record<string, string>) {
  for (const [name, body] of Object.entries(notes)) writeMemoryFile({ name, body, type: 'project' });
}

/**
 * Resolves with the output when the run has ended, and rejects when the run does. A test that must
 * answer questions therefore keeps the promise and awaits it last.
 */
async function run(name: string, args?: unknown) {
  return (await startWorkflow({ script: (await getWorkflow(name))!.source, args }).promise).output;
}

/**
 * Waits until exactly one question is open, so answers must be given in the order in which the
 * script asks.
 */
async function answer(label: string) {
  await expect.poll(() => getAskUserRuntime().list()).toHaveLength(1);
  getAskUserRuntime().respond(getAskUserRuntime().list()[0]!.requestId, { kind: 'single', label });
}

/**
 * The link in team says "deploy notes" with a space, yet has to be found as a link to
 * deploy_notes.
 */
const DEPLOY = { deploy: 'Use make', deploy_notes: 'Not on Fridays', team: 'See [[deploy notes]]' };
/**
 * Two traps for the script: "made up" is the name of no memory, and deploy stands in two groups.
 * Only deploy and deploy_notes are expected to merge; team stays a memory of its own.
 */
const SURVEY = json({
  groups: [
    ['deploy', 'deploy_notes', 'made up'],
    ['deploy', 'team'],
  ],
});
const DRAFT = json({ name: 'deploy', description: 'How to deploy', body: 'Use make, not on Fridays' });
/**
 * An empty list lets the merge through. One entry, as in the last case of the table below, holds
 * it back.
 */
const SOUND = json({ problems: [] });

test('consolidating merges into the name of an original, and repairs the links to the other', async () => {
  remember(DEPLOY);
  // Replies are used up in this order: the survey of groups, the merged draft, the check of that
  // draft.
  provider.script(SURVEY, DRAFT, SOUND);
  await run('consolidate-memory', { type: 'project', entries: listMemoryFiles() });
  expect(bodies()).toEqual({ deploy: 'Use make, not on Fridays', team: 'See [[deploy]]' });
});

// Each row gives the replies after the survey, and whether the run still ends with an output. A
// lost fact is a normal ending, a failed request is not, but the memories stay as they were in all
// four.
test.each<[string, Reply[], boolean]>([
  ['the merge fails', [{ status: 500 }], false],
  ['the merged text is empty', [json({ name: 'deploy', description: '', body: ' ' })], false],
  ['the check fails', [DRAFT, { status: 500 }], false],
  ['a fact would be lost', [DRAFT, json({ problems: ['Fridays'] })], true],
])('consolidating changes nothing when %s', async (_, replies, finishes) => {
  remember(DEPLOY);
  provider.script(SURVEY, ...replies);
  // Folds a rejected run and an empty output into false, so one expectation serves all the rows.
  expect(await run('consolidate-memory', { type: 'project' }).then(Boolean, () => false)).toBe(finishes);
  expect(bodies()).toEqual(DEPLOY);
});

test('consolidating everything asks first, and spares a memory that was edited meanwhile', async () => {
  remember(DEPLOY);
  provider.script(SURVEY, DRAFT, SOUND);
  const running = run('consolidate-memory');
  // The edit must fall between the question and its answer. Without this wait it could come before
  // the script has read the memories, and would then be no edit meanwhile.
  await expect.poll(() => getAskUserRuntime().list()).toHaveLength(1);
  remember({ deploy_notes: 'Never on Mondays' });
  await answer('Merge');
  await running;
  // One edited memory holds back the whole merge: deploy keeps its old text too, and the link in
  // team is not touched.
  expect(bodies()).toEqual({ ...DEPLOY, deploy_notes: 'Never on Mondays' });
});

test('a contradiction is corrected in the memory that the user did not choose', async () => {
  remember({ old: 'Tabs. Short lines.', recent: 'Spaces.' });
  provider.script(json({ conflicts: [{ first: 'old', second: 'recent', issue: 'Indents.' }] }));
  // The second reply is the corrected text of the memory that lost. "Short lines." survives
  // because only the indents were in conflict.
  provider.script(json({ body: 'Short lines.' }));
  const running = run('resolve-memory-conflicts');
  // The first answer picks the memory that is right, the second agrees to the new text of the
  // other one.
  await answer('recent holds');
  await answer('Save');
  await running;
  expect(bodies()).toEqual({ old: 'Short lines.', recent: 'Spaces.' });
});

test('only memories without a description get one', async () => {
  remember({ bare: 'Use make' });
  writeMemoryFile({ name: 'done', type: 'user', description: 'Mine', body: 'Text' });
  // Only one reply is queued, for the one memory without a description. Its line break has to
  // become a space.
  provider.script(json({ description: 'How to\nbuild' }));
  expect(await run('describe-memories')).toEqual({ described: ['bare'] });
  expect(listMemoryFiles({ type: 'project' })).toMatchObject([{ description: 'How to build' }]);
});

test('a weighed decision is kept beside an earlier one of the same name', async () => {
  remember({ decision_rewrite: 'Earlier' });
  // The fourth request must contain the second reply, which shows that the verdict is built on the
  // earlier answers. The verdict itself, "Do not", is what gets saved.
  provider.script('For', 'Against', 'Later', 'Do not');
  const running = run('weigh-decision');
  await answer('Rewrite?');
  await answer('Keep as a memory');
  await running;
  expect(provider.chats[3]?.messages[1]?.content).toContain('Against');
  expect(bodies()).toEqual({ decision_rewrite: 'Earlier', decision_rewrite_2: 'Do not' });
});
