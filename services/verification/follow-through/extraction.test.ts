/*
 * Tests the intent check on sample prompts and the extraction against a scripted model. The helper
 * hands out the given replies in order and keeps the messages of each call, so a test can check
 * the result as well as what the model was sent.
 */
import { expect, test } from 'vitest';
import type { ApiMessage } from '#services/providers';
import { extractGoals, looksMutatingIntent } from './extraction';

/**
 * "x.tsx.bak" yields "x.tsx" a second time, so the fallback's targets also show that duplicates
 * are dropped.
 */
const PROMPT = 'Move x.tsx to src/y.json, as x.tsx.bak says';
const reply = (...subtasks: unknown[]) => JSON.stringify({ subtasks });

/** The model fails once the replies are used up. */
async function extract(...replies: string[]) {
  const requests: ApiMessage[][] = [];
  const complete = async (messages: ApiMessage[]) => {
    // The push returns the new length, so one less is the index of this call's reply.
    const content = replies[requests.push(messages) - 1];
    if (content === undefined) throw new Error('offline');
    return { content };
  };
  return { ...(await extractGoals(PROMPT, 'model', complete, new AbortController().signal)), requests };
}

test('a prompt asks for a change by a verb, or by a file when it is no question', () => {
  const asking = ['please fix foo.ts', 'Why does the build fail?', 'foo.ts looks slow'];
  // In turn: shorter than 12 characters, a question without a verb, an extension in capitals, a
  // verb that is not a whole word, and a long run that would expose quadratic matching.
  const others = ['fix foo.ts', 'Why is foo.ts slow?', 'README.MD looks stale', 'It was fixed today', 'a-'.repeat(1e5)];
  expect([...asking, ...others].filter(looksMutatingIntent)).toEqual(asking);
});

test('a reply is read out of its prose, without unknown predicates and without a seventh subtask', async () => {
  const predicates = [{ kind: 'regex-matches' }, { kind: 'file-contains', path: ' a.ts ', needle: ' x' }];
  const subtask = { title: ' Add a ', targets: ['a.ts', ' ', 3], predicates };
  // The null is the seventh entry. If it were parsed, it would void the whole reply.
  const { subtasks } = await extract(`Here: ${reply(...Array(6).fill(subtask), null)} Done.`);
  expect(subtasks).toEqual(
    Array(6).fill({ title: 'Add a', targets: ['a.ts'], predicates: [{ ...predicates[1], path: 'a.ts' }] }),
  );
});

test.each(['No.', reply({}), reply({ title: 'a', predicates: [{ kind: 'file-contains', path: 'a' }] })])(
  'the reply %j gets one correction, and an empty list will do',
  async (invalid) => {
    const { requests, ...extraction } = await extract(invalid, reply());
    expect(extraction).toEqual({ subtasks: [], source: 'model' });
    // The first two messages are the system text and the prompt.
    expect(requests[1]?.slice(2)).toMatchObject([{ content: invalid }, { role: 'user' }]);
  },
);

// A failed call ends the attempts at once. In the second row the valid third reply is not asked
// for.
test.each([
  [[], 1],
  [['No.', 'No.', reply()], 2],
])('after the replies %j the prompt stands in, having cost %i calls', async (replies, calls) => {
  expect(await extract(...replies)).toMatchObject({
    source: 'degraded',
    subtasks: [{ title: PROMPT, targets: ['x.tsx', 'src/y.json'], predicates: [] }],
    requests: { length: calls },
  });
});
