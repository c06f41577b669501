import { readFileSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { beforeEach, describe, expect, test } from 'vitest';
import { research } from '#bridge';
import { createConversation } from '#services/conversations';
import { patchSettings } from '#services/settings';
import { useDatabase } from '#tests/database';
import { useProvider } from '#tests/provider';
import { writeFiles } from '#tests/temp';
import type { CuratedSource } from '../sources/collect';
import { extractClaimsAll } from './claims';
import { type ClaimCluster, corroborate, type EmbeddingsProvider } from './corroborate';
import { registerResearchHandlers } from './handlers';
import { saveResearchArtifact } from './reports';
import { routeChatTurn } from './route';
import { synthesizeReport } from './synthesize';

const desktop = useDatabase();
const provider = useProvider();

/**
 * A function, so that each use reads the provider's current model and gets a signal of its own
 * that nobody has aborted.
 */
const context = () => ({ conversationId: 'task', taskModel: provider.model, signal: new AbortController().signal });
const claim = (source_n: number, text: string) => ({ id: `${source_n}-0`, source_n, text });
/**
 * Sources 1 and 2 share site a, while 3 is b and 4 is c. A claim found in 1 and 2 therefore has
 * two sources and still only one site.
 */
const pool = ['a', 'a', 'b', 'c'].map(
  (site, index) =>
    ({ n: index + 1, title: site, url: `https://${site}.example/`, registrableDomain: site }) as CuratedSource,
);

describe('routing', () => {
  // Contains "what is the", so the prefilter lets it through and only a prefix, an option or the
  // classifier can stop it.
  const QUESTION = 'What is the state of fusion power?';
  const route = (text: string, more = {}) =>
    routeChatTurn(text, { ...context(), planMode: false, hasAttachments: false, ...more });
  // The JSON sits in a code fence and lacks depth and reason, so the parser has to find it and
  // fill in both.
  const verdict = (confidence: number) => `\`\`\`json\n{"shouldResearch": true, "confidence": ${confidence}}\n\`\`\``;
  // Clears the classifier model that a test below sets. The void keeps the result from vitest,
  // which would take a returned function for a cleanup.
  beforeEach(() => void patchSettings({ deepResearch: {} }));

  // A forced run passes plan mode and attachments, since the prefix is looked at first. Its depth
  // comes from the length: ": fusion" is two words and so quick, and forty words are exhaustive. A
  // prefix with nothing behind it stays in the body.
  test.each<[string, object, object]>([
    ['/RESEARCH: fusion', { planMode: true, hasAttachments: true }, { body: ': fusion', forced: true, depth: 'quick' }],
    [`/research ${'word '.repeat(40)}`, {}, { kind: 'research', depth: 'exhaustive' }],
    [`--no-research ${QUESTION}`, {}, { kind: 'normal', body: QUESTION }],
    ['/research ', {}, { kind: 'normal', body: '/research' }],
    ['--no-research', {}, { kind: 'normal', body: '--no-research' }],
    ['/researcher wanted', {}, { kind: 'normal', reason: 'too short and not a question' }],
    [QUESTION, { hasAttachments: true }, { kind: 'normal' }],
    [QUESTION, { planMode: true }, { reason: 'plan mode active' }],
    ['Fix the latest build', {}, { reason: 'code-edit verb "fix" at start' }],
    ['What is the point of src/App.tsx:12?', {}, { reason: 'contains a path-like token' }],
  ])('%j with %j needs no model', async (text, options, expected) => {
    expect(await route(text, options)).toMatchObject(expected);
    // An empty record shows that the route was settled before the classifier; the result alone
    // would not, as a failed call also ends in a normal turn.
    expect(provider.chats).toEqual([]);
  });

  test('what sounds like research goes there only when the classifier is sure, and its verdict is kept', async () => {
    // The failed call and the unreadable reply store nothing, so the question is asked again. The
    // third reply, at exactly 0.6, is enough and is kept for the fourth message. The fifth is a
    // new text and gets 0.59, just too little.
    provider.script({ status: 500 }, 'No idea', verdict(0.6), verdict(0.59));
    const kinds = [];
    for (const text of [...Array(4).fill(QUESTION), 'why is the login test failing?']) {
      kinds.push((await route(text)).kind);
    }
    expect(kinds).toEqual(['normal', 'normal', 'research', 'research', 'normal']);
    // Five messages, but four calls: the fourth message was answered from the cache.
    expect(provider.chats).toHaveLength(4);
  });

  test("asks the chosen model, else the default one if it has a key, else the task's", async () => {
    const copy = (id: string) => ({ ...provider.settings.customModels[0], id, apiModelId: id });
    // Without a usable verdict nothing is cached, so the same question reaches a model each time.
    provider.otherwise('No idea');
    // At this point neither the default model nor a chosen one is set up, which leaves that of the
    // task.
    await route(QUESTION);
    patchSettings({ customModels: [copy('deepseek-v4-flash'), copy('chosen')] });
    await route(QUESTION);
    patchSettings({ deepResearch: { classifierModel: 'chosen' } });
    await route(QUESTION);
    expect(provider.chats.map(({ model }) => model)).toEqual([provider.model, 'deepseek-v4-flash', 'chosen']);
  });
});

test('a page gives 25 claims at most, and a failed call costs only its own page', async () => {
  const page = (n: number) => ({ n, url: '', status: 'ok' as const, title: `Page ${n}`, fullText: '', fetchedAt: 0 });
  // One blank claim, which must not be kept, and thirty that exceed both the number and the length
  // allowed.
  const claims = [{ text: ' ' }, ...Array(30).fill({ text: 'x'.repeat(450) })];
  provider.when('Page 1', { status: 429, message: 'Slow down' });
  provider.when('Page 2', JSON.stringify({ claims }));
  const extracted = await extractClaimsAll([page(1), page(2)], context());
  // Ids count from zero within a page, so 2-24 is the 25th claim of page 2. Its 450 letters are
  // cut to 400 and an ellipsis.
  expect(extracted.claims.at(-1)).toEqual({ id: '2-24', text: `${'x'.repeat(400)}…`, source_n: 2 });
  expect(extracted.errors).toEqual([expect.stringContaining('Slow down')]);
});

describe('corroboration', () => {
  /** Texts mean the same when they begin with the same letter. */
  const byInitial: EmbeddingsProvider = {
    // "Blue paint" becomes [0, 1, 0, 0]. The product of two such vectors is 1 or 0, clearly above
    // or below the similarity that grouping needs.
    embed: async (texts) => texts.map((text) => Float32Array.from('ABCD', (initial) => Number(text[0] === initial))),
  };
  // Reduces each cluster to the source numbers of its claims, which is enough to tell the groups
  // apart.
  const sourcesOf = (clusters: ClaimCluster[]) => clusters.map(({ claims }) => claims.map(({ source_n }) => source_n));
  // The first two share 1280 once the comma is gone, and the extra 1937 does no harm because the
  // other claim has no number of its own left over. 1380 keeps the third apart despite an equal
  // vector. The blue paint rests on site a alone, the cables on a and b.
  const claims = [
    claim(1, 'Arch spans 1,280 m'),
    claim(3, 'Arch spans 1280 m since 1937'),
    claim(4, 'Arch spans 1,380 m'),
    ...[1, 2].map((n) => claim(n, 'Blue paint')),
    ...[2, 3].map((n) => claim(n, 'Cables hold')),
  ];

  test('needs two sites and the same numbers, and takes a contradiction out of both lists', async () => {
    // One reply for each of the two runs below, as only the two arch clusters share enough words
    // to be asked about. The first reply is no JSON and so leaves them undisputed.
    provider.script('They differ', '{"contradicts": true, "reason": "Lengths"}');
    const calm = await corroborate(claims, pool, byInitial, context());
    expect(sourcesOf(calm.accepted).join(' ')).toBe('1,3 2,3');
    expect(sourcesOf(calm.singleSource).join(' ')).toBe('4 1,2');

    const { accepted, singleSource, disputed } = await corroborate(claims, pool, byInitial, context());
    // The cluster of 1 and 3 was accepted before and that of 4 was single; the dispute removes
    // both.
    expect([accepted, singleSource].map(sourcesOf)).toEqual([[[2, 3]], [[1, 2]]]);
    expect(disputed).toMatchObject([{ a: { id: 'c0' }, b: { id: 'c1' }, reason: 'Lengths' }]);
  });

  test('asks about the twelve closest pairs only', async () => {
    provider.otherwise('{}');
    // Six different numbers make six clusters and 15 pairs among them, already more than the
    // limit. The blue claim shares just "arch" with each, so its pairs rank behind.
    const lengths = [1, 2, 3, 4, 5, 6].map((metres) => claim(1, `Arch spans ${metres} m`));
    await corroborate([claim(1, 'Blue arch paint'), ...lengths], pool, byInitial, context());
    expect(provider.chats).toHaveLength(12);
    expect(provider.chats.map(({ messages }) => messages[1]?.content).join()).not.toContain('Blue');
  });

  test('without embeddings takes every claim for that of a single source', async () => {
    const claimSet = await corroborate(claims, pool, { embed: () => Promise.reject(new Error('No model')) }, context());
    // Each claim stands alone, even those with the same text, and no model is asked about
    // disputes.
    expect([claimSet.singleSource.length, provider.chats]).toEqual([claims.length, []]);
  });
});

describe('a report', () => {
  // Only sources 2 and 4 have claims here, which decides below what a report may cite.
  const singleSource = [claim(2, 'Two'), claim(4, 'Four')].map((one) => ({
    id: one.id,
    representative: one,
    claims: [one],
    supportingDomains: [],
  }));
  const write = (sources = pool) =>
    synthesizeReport('Why?', { accepted: [], singleSource, disputed: [] }, sources, '2020-01-02', context());

  test('gets its bibliography from the pool, where no title can plant a link', async () => {
    // The reply brings its own bibliography, which has to be dropped. Source 4 is cited before 2,
    // and the list of sources keeps that order.
    provider.script('## Summary\nSo [4].\n\nAnd [2, 4].\n## Bibliography\n[9] Made up');
    // Brackets in the title could end the link text early, and a blank or a parenthesis in the
    // address could end its target. Index 3 is source 4, and with() leaves the shared pool as it
    // was.
    const hostile = { ...pool[3]!, title: 'x](https://evil.example) ![y', url: 'https://c.example/a b)' };
    expect(await write(pool.with(3, hostile))).toMatchObject({
      summary: 'So [4].',
      markdown: String.raw`## Summary
So [4].

And [2, 4].

## Sources

[4] [x\](https://evil.example) !\[y](https://c.example/a%20b\)) — accessed 2020-01-02
[2] [a](https://a.example/) — accessed 2020-01-02
`,
    });
  });

  // A number inside a code fence is no citation, and that report is refused after one reply. A
  // number that may not be cited brings a second attempt: 5 is outside the pool, and 1 is in it
  // but has no claim behind it.
  test.each([
    [['```\n[2]\n```'], 'Research report contains no usable source citations.'],
    [['So [2, 5].', 'So [1].'], 'not present in the source pool: 1.'],
  ])('is refused after %j', async (replies, error) => {
    provider.script(...replies);
    await expect(write()).rejects.toThrow(error);
    // Each scripted reply must have been used, and no further one asked for.
    expect(provider.chats).toHaveLength(replies.length);
  });
});

describe('the requests', () => {
  beforeEach(registerResearchHandlers);

  test('list, read and copy the reports of the folder, and no other file', async () => {
    // Written before the first request, because the folder is scanned only once. The second file
    // does not fit the name pattern and must not appear in the list.
    writeFiles(desktop.userData, { 'artifacts/research/research-by-hand-5.md': 'Old', 'artifacts/research/x.md': '' });
    // The accents are split off and the marks dropped, which makes "ou-est-ca" of the question.
    // The entry still holds the question as typed.
    const { filename, path } = saveResearchArtifact('Où est "ça"?', 'New', 7);
    // Newest first, so 7 comes before 5. For the file found by the scan, the question is rebuilt
    // from its name.
    expect((await desktop.call(research.list)).artifacts).toMatchObject([
      { filename: 'research-ou-est-ca-7.md', question: 'Où est "ça"?' },
      { question: 'by hand', createdAt: 5, sizeBytes: 3 },
    ]);
    await expect(desktop.call(research.read, '../../settings.json')).rejects.toThrow('Artifact not found: ../');

    const copy = join(desktop.userData, 'new', 'copy.md');
    // A closed dialog, a path in a folder that does not exist yet, and a path below a file, where
    // no folder can be made.
    desktop.dialogs.answers.push(null, copy, join(copy, 'below a file.md'));
    expect(await desktop.call(research.download, filename)).toEqual({ saved: false });
    expect(await desktop.call(research.download, filename)).toEqual({ saved: true, path: copy });
    expect(readFileSync(copy, 'utf8')).toBe('New');
    await expect(desktop.call(research.download, filename)).rejects.toThrow('Failed to write the chosen destination.');

    rmSync(path);
    await expect(desktop.call(research.read, filename)).rejects.toThrow('Artifact not found');
    // The failed read has also taken the entry of the deleted file off the list, leaving the older
    // report.
    expect((await desktop.call(research.list)).artifacts).toHaveLength(1);
  });

  test('start a run in the background, follow it and cancel it', async () => {
    await expect(desktop.call(research.start, { question: 'Why?' } as never)).rejects.toThrow('Invalid research:start');
    await expect(desktop.call(research.cancel, '')).rejects.toThrow('research:cancel requires a runId string.');

    // A model that does not answer holds the run in its planning stage until it is cancelled.
    provider.otherwise({ stall: true });
    const conversationId = createConversation(provider.model).id;
    const { runId } = await desktop.call(research.start, { question: 'Why?', conversationId });
    expect(await desktop.call(research.status, runId)).toMatchObject({ stage: 'planning' });
    expect((await desktop.call(research.list)).activeRuns).toMatchObject([{ runId, conversationId }]);

    expect(await desktop.call(research.cancel, runId)).toEqual({ cancelled: true });
    // The failure is reported by an event after the cancel request has been answered, so the test
    // has to wait for it.
    await expect
      .poll(() => desktop.received(research.onFailed))
      .toEqual([{ runId, conversationId, error: 'Deep research run was cancelled.' }]);
    expect(desktop.received(research.onProgress).map(({ stage }) => stage)).toEqual(['planning', 'cancelled']);
    // A run that has ended is no longer known: a second cancel finds nothing to stop, and the
    // status is null instead of an error.
    expect(await desktop.call(research.cancel, runId)).toEqual({ cancelled: false });
    expect(await desktop.call(research.status, runId)).toBeNull();
  });
});
