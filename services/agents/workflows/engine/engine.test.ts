/*
 * Whole workflow scripts go through `startWorkflow` here, with a test database behind them and a
 * provider that answers by rule. Each test then looks at the result or the rejection, and many
 * also at the progress events, the journal or the number of chats the provider got. That number
 * tells a step that was asked from one that was reused. Since most prompts come back in capitals,
 * an expected value such as 'Bb1' can be worked out by hand.
 */
import { beforeEach, expect, test } from 'vitest';
import { workflows } from '#bridge';
import { listMemoryFiles, writeMemoryFile } from '#services/conversations';
import { useDatabase } from '#tests/database';
import { hold, useProvider } from '#tests/provider';
import { tempFolder } from '#tests/temp';
import { listLiveWork, shutdownAgentWork } from '../../live-work';
import { saveUserWorkflow } from '../library/library';
import { startWorkflow } from '../library/start';
import { journalPathFor, readAgentRecords, readJournal } from '../script/journal';
import type { WorkflowRunInput } from './engine';

const desktop = useDatabase();
const provider = useProvider();

// A step is answered with its prompt in capitals, unless the prompt is "fail" or "stall".
beforeEach(() =>
  provider.otherwise(({ messages }) => {
    const prompt = String(messages.at(-1)?.content);
    if (prompt === 'stall') return { stall: true };
    return prompt === 'fail' ? { status: 500 } : prompt.toUpperCase();
  }),
);

/**
 * The name matters only for scripts saved to the library, as `workflow('c')` finds its script by
 * it.
 */
const scriptOf = (body: string, name = 'test') => `export const meta = { name: '${name}', description: 'd' };\n${body}`;
const start = (body: string, more?: Partial<WorkflowRunInput>) => startWorkflow({ script: scriptOf(body), ...more });
const run = (body: string, more?: Partial<WorkflowRunInput>) => start(body, more).promise;
/**
 * Events of nested runs arrive here too, mixed with those of their parent.
 */
const events = () => desktop.received(workflows.onProgress);

// The blank phase and the log of a number must leave no event: the expected list has exactly seven
// entries, and an extra one would fail the match.
test('a run reports its phases, steps and spend, and its agents are told that they have no tools', async () => {
  const body = `phase('  '); log(1); phase('Ask'); console.log(1, 'a');
    return [await agent(args.word, { label: 'L' }), budget.spent(), budget.remaining() === Infinity, meta.name];`;
  // The timeout is more than a Node timer can hold (2,147,483,647 ms). Handed on unchanged, it
  // would fire after 1 ms and abort the run.
  const { output } = await run(body, { args: { word: 'abcdefgh' }, timeoutMs: 3_000_000_000 });

  expect(output).toEqual(['ABCDEFGH', 2, true, 'test']);
  expect(events()).toMatchObject([
    { kind: 'started', label: 'test' },
    { kind: 'phase', phase: 'Ask' },
    { kind: 'log', message: '1 a', phase: 'Ask' },
    { kind: 'agent:start', label: 'L', agentType: 'general', phase: 'Ask' },
    { kind: 'agent:finish', status: 'done', tokensUsedEstimate: 2, agentRunId: expect.any(String) },
    { kind: 'tokens', budgetByTier: { cheap: 0, pro: 0, unknown: 2 } },
    { kind: 'finished', finalResult: output },
  ]);
  expect(provider.chats[0]?.messages[0]?.content).toContain('You have no tools in this run');
});

// In the pipeline, 'fail' becomes null and skips the second stage, while 'b' reaches it as value
// 'B', item 'b' and index 1, which makes 'Bb1'. A returned function comes out as undefined. In the
// last script the cleared callback never runs, and an error thrown in a timer's callback does not
// fail the run.
test.each([
  ["return pipeline(['fail', 'b'], (item) => agent(item), (value, item, n) => value + item + n)", [null, 'Bb1']],
  ['return () => {}', undefined],
  [
    `const seen = [];
     clearTimeout(setTimeout(() => seen.push('cleared')));
     setImmediate(() => { throw new Error('unheard') });
     await new Promise((done) => setTimeout(done, 1));
     return seen`,
    [],
  ],
])('%s', async (body, output) => {
  expect((await run(body)).output).toEqual(output);
});

// With a budget of 0 the first step is refused before anything is asked. The option with a blank
// label is dropped, which leaves one, too few for a question. The endless loop never yields, so
// only the end of its thread can stop it.
test.each<[string, string, Partial<WorkflowRunInput>?]>([
  ["await parallel([() => 1, 'text'])", 'parallel(thunks): thunks[1] is not a function'],
  ['Math.max(Math.random())', 'Math.random() is blocked inside workflows'],
  ['new Date()', 'Date.now / new Date() are blocked inside workflows'],
  ["await agent('a')", 'workflow: token budget exhausted (spent 0 of 0)', { budgetTotal: 0 }],
  ["await askUser({ question: 'q', header: 'h', options: [{ label: 'a' }, { label: ' ' }] })", 'between 2 and 4'],
  ["await workflow('nobody')", 'workflow "nobody" not found in library'],
  ['for (;;);', 'workflow timed out after 200 ms', { timeoutMs: 200 }],
])('%s fails', async (body, message, more) => {
  await expect(run(body, more)).rejects.toThrow(message);
  expect(events().at(-1)).toMatchObject({ kind: 'errored', error: expect.stringContaining(message) });
});

// The stalled step would stay live for ever if the end of the run did not abort it. Its ending may
// come after the rejection, hence the poll.
test('steps that nobody awaits end with the run', async () => {
  await expect(run("agent('stall'); const first = agent('fail'); agent('fail'); await first")).rejects.toThrow('500');
  await expect.poll(listLiveWork).toEqual([]);
});

// The parent's own steps are 'a' and 'b', numbered 0 and 1; the child adds three to the count. On
// resuming, those two come from the journal and the child's three are asked again, so 5 + 3 = 8
// chats. The reused ones are charged as well, which keeps the spend at 5.
test('a nested run counts in its parent but not in its journal, and happens again in a resumed run', async () => {
  await saveUserWorkflow(
    scriptOf("for (const word of args) await agent(word); return workflow('x').catch(String)", 'c'),
  );
  const journalDir = tempFolder();
  const body = "return [await agent('a'), await workflow('c', ['x', 'y', 'z']), await agent('b')]";
  const first = await run(body, { journalDir });
  expect(first).toMatchObject({ agentCount: 5, output: ['A', 'Error: workflow(): nesting is one level only', 'B'] });
  expect(readAgentRecords(journalPathFor(first.runId, journalDir)).map(({ seq }) => seq)).toEqual([0, 1]);

  const resumed = await run(body, { journalDir, resumeFromRunId: first.runId });
  expect(resumed).toMatchObject({ output: first.output, budget: { spent: 5 } });
  expect(provider.chats).toHaveLength(8);
});

// The failed step leaves no record, so the record of 'b' stands first and is compared with 'fail'.
// They differ, everything is dropped, and 3 + 3 chats follow.
test('resuming compares by place, so nothing is reused after a first step that failed', async () => {
  const journalDir = tempFolder();
  const body = "return parallel(['fail', 'b', 'c'].map((word) => () => agent(word)))";
  const { runId } = await run(body, { journalDir });
  expect(readAgentRecords(journalPathFor(runId, journalDir)).map(({ seq }) => seq)).toEqual([1, 2]);
  await run(body, { journalDir, resumeFromRunId: runId });
  expect(provider.chats).toHaveLength(6);
});

// All three children pass the budget check before any answer is in, then queue for the single
// slot. Once answered, each has used up its budget, so its second step is refused: `parallel`
// yields null, and the count stays at 3.
test("nested runs share their parent's slots and budget", async () => {
  await saveUserWorkflow(scriptOf("const one = agent('a'); log('asked'); await one; return agent('b')", 'child'));
  const answers = hold();
  provider.script(...Array(3).fill([answers, 'word']));
  const body = "return parallel([1, 2, 3].map(() => () => workflow('child')))";
  const { promise } = start(body, { concurrencyCap: 1, budgetTotal: 1 });
  await expect.poll(() => events().filter(({ kind }) => kind === 'log')).toHaveLength(3);
  expect(events().filter(({ kind }) => kind === 'agent:start')).toHaveLength(1);
  answers.release();
  expect(await promise).toMatchObject({ output: [null, null, null], agentCount: 3 });

  // The first child spends both tokens on its two steps, so the second starts with nothing left.
  const inTurn = "await workflow('child').catch(() => {}); return workflow('child')";
  await expect(run(inTurn, { budgetTotal: 2 })).rejects.toThrow('token budget exhausted');
});

// `parallel` turns a failed step into null, so a script still running after the abort would go on
// to delete the memory file.
test('a quit during `parallel` lets the script change nothing more', async () => {
  writeMemoryFile({ name: 'x', type: 'user', body: 'Kept' });
  const journalDir = tempFolder();
  const { runId, promise } = start("await parallel([() => agent('stall')]); await memory.delete('x')", { journalDir });
  // The quit has to find the step under way, not still starting.
  await expect.poll(() => provider.chats).toHaveLength(1);
  await shutdownAgentWork();

  await expect(promise).rejects.toThrow('workflow aborted');
  expect(listMemoryFiles()).toHaveLength(1);
  expect(events()).toContainEqual(expect.objectContaining({ kind: 'agent:finish', status: 'aborted' }));
  expect(readJournal(journalPathFor(runId, journalDir)).at(-1)?.type).toBe('aborted');
});
