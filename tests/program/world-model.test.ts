// The world model in whole turns of the real program: what it refuses, what it repairs, and when it sends the model back.

import { existsSync, readdirSync, readFileSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { beforeEach, describe, expect, test } from 'vitest';
import { chat, conversation, type EventType, permissions, tools, turn } from '#bridge';
import type { Reply } from '#tests/provider';
import { writeFiles } from '#tests/temp';
import { hold, useView } from '#tests/view';

const view = useView();
let task: string;

// Tests below change the policies and leave files behind, so both are put back here. Goals and
// events are looked up by conversation, so a new one starts without any.
beforeEach(async () => {
  for (const name of readdirSync(view.workspace)) rmSync(file(name), { recursive: true });
  for (const tool of ['shell_command', 'apply_patch']) await view.call(permissions.setGlobalPolicy, tool, 'allow');
  task = (await view.call(conversation.create, view.provider.model)).id;
});

const shell = (command: string, cwd?: string) => ({ call: 'shell_command', args: { command, cwd } });
const patch = (body: string) => ({ call: 'apply_patch', args: { patch: `*** Begin Patch\n${body}\n*** End Patch` } });
const file = (name: string) => join(view.workspace, name);
/**
 * A negative number counts from the latest request. In the round after a tool call, the last
 * message is the result of that call.
 */
const lastMessage = (request: number) => String(view.provider.chats.at(request)?.messages.at(-1)?.content);
const transcript = async () => (await view.call(conversation.getMessages, task)).map(({ content }) => content);
const goals = () => view.inBackEnd(({ conversations }, task) => conversations.listGoals(task), task);
const logged = (type: EventType) =>
  view.inBackEnd(({ eventLog }, filter) => eventLog.listEvents(filter), { conversationId: task, type });

/**
 * The replies have to be queued before the message goes out, because the provider takes the next
 * one as soon as a request arrives. A reply that is not used stays in the queue and would answer a
 * later turn.
 */
function send(content: string, ...replies: Reply[]) {
  view.provider.script(...replies);
  return view.ask(chat.send, { conversationId: task, model: view.provider.model, content });
}

/** A turn of these calls, one a round. Answers their results as the model read them. */
async function run(...calls: Reply[]): Promise<string[]> {
  expect(await send('Go', ...calls, 'Done')).toMatchObject({ success: true });
  // Each result is the last message of the request that follows its call. Two calls make three
  // requests, so the results are read from requests -2 and -1. This holds only while the request
  // answered by "Done" is the last of the turn.
  return calls.map((_, index) => lastMessage(index - calls.length));
}

describe('the gate', () => {
  const REFUSED = expect.stringContaining('"error":"world_model_precondition_failed"');

  test('refuses a read of a missing file before anybody is asked', async () => {
    // Takes back the allowance from the setup. The turn still ends without an answer from anybody,
    // and no call is on record.
    await view.call(permissions.setGlobalPolicy, 'shell_command', null);
    const [result = ''] = await run(shell('cat missing.txt'));
    const evidence = 'No file at "missing.txt". This conversation has not observed the file.';
    expect(JSON.parse(result)).toMatchObject({
      error: 'world_model_precondition_failed',
      violations: [{ kind: 'exists', evidence }],
    });
    expect(await view.call(tools.getCallsForConversation, task)).toEqual([]);
    expect(await logged('world_model.verdict')).toHaveLength(1);
  });

  test('repairs a path and says so, but picks no other file to delete', async () => {
    // Both names are unique in the workspace, so the wrong path of the deletion could be matched
    // just as well as that of the update. Only the update is redirected.
    writeFiles(view.workspace, { 'src/lib/a.c': 'old\n', 'README.md': '' });
    expect(await run(patch('*** Update File: a.c\n-old\n+new'), patch('*** Delete File: docs/README.md'))).toEqual([
      expect.stringContaining(
        'World model auto-corrected this call before running it: "a.c" → "src/lib/a.c" (unique basename match).\n\nApplied',
      ),
      REFUSED,
    ]);
    expect([readFileSync(file('src/lib/a.c'), 'utf8'), existsSync(file('README.md'))]).toEqual(['new\n', true]);
  });

  test('judges a command from the directory that the task has moved to', async () => {
    // The same path exists in both packages but not at the top. Judged from the workspace folder,
    // the second command would name a missing file with two candidates.
    writeFiles(view.workspace, { 'packages/a/src/index.ts': 'of a', 'packages/b/src/index.ts': 'of b' });
    const [, result] = await run(shell('cd packages/a'), shell('cat src/index.ts'));
    expect(result).toMatch(/^Exit: 0.*of a/s);
  });

  test('stands aside after five interventions, until the next turn', async () => {
    const impossible = patch('*** Delete File: gone.c');
    // The first five calls are refused by the gate. The sixth reaches the tool, whose own error
    // comes back instead. The single call of the next turn is refused again, so the count starts
    // anew with each turn.
    expect(await run(...Array(6).fill(impossible))).toEqual([
      ...Array(5).fill(REFUSED),
      'Error: Delete File "gone.c": file does not exist',
    ]);
    expect(await run(impossible)).toEqual([REFUSED]);
    expect(await logged('world_model.downgrade')).toHaveLength(1);
  });

  test('refuses an empty search again only in the same place, state and turn', async () => {
    // A `src` folder exists in both places, so grep finds no match there and exits with 1, instead
    // of failing over a missing folder.
    writeFiles(view.workspace, { 'src/a.c': '', 'lib/src/b.c': '' });
    const search = shell('grep -rn fooBar src');
    const elsewhere = shell('grep -rn fooBar src', 'lib');
    // The second search repeats the first with nothing changed and is refused. The result of the
    // patch is skipped. The other two run, one after an edit and one in another folder. With the
    // first search and the one in a new turn below, that makes four that exit with 1.
    const [first, second = '', , ...later] = await run(search, search, patch('*** Add File: n.c'), search, elsewhere);
    expect(JSON.parse(second).searches_since_last_edit).toEqual(['- "grep -rn fooBar src" → 0 matches']);
    expect([first, ...later, ...(await run(search))]).toEqual(Array(4).fill(expect.stringMatching(/^Exit: 1/)));
  });
});

describe('follow-through', () => {
  const PROMPT = 'Add notes.md that says hello';
  const WRITE = patch('*** Add File: notes.md\n+hello');
  const GOAL = { title: 'Add notes.md', predicates: [{ kind: 'file-contains', path: 'notes.md', needle: 'hello' }] };

  test('sends the model back until the goal is met', async () => {
    view.provider.goals(GOAL);
    // Request 0 gets "done" although nothing was written. Request 1 ends with the unmet goal and
    // gets the patch, and request 2 carries its result and gets the closing text. With the goal
    // met, no further round follows.
    await send(PROMPT, 'done', WRITE, 'Now it is');
    expect(lastMessage(1)).toMatch(/\nGoal: Add notes\.md\n- UNMET file-contains notes\.md: file missing$/);
    expect(await transcript()).toContain('Follow-through round 1/5: 1 goal(s) unmet — continuing.');
    expect(await goals()).toMatchObject([
      { lifecycleStatus: 'completed', completion: 'met: file-contains notes.md (needle found)' },
    ]);
  });

  test('has nothing to say about a poem', async () => {
    // A goal without predicates leaves nothing to check, so none is stored and no round is added
    // to the transcript.
    view.provider.goals({ title: 'Write a poem', predicates: [] });
    await send('Write me a poem about trees', 'Oak');
    expect([await transcript(), await goals()]).toEqual([['Write me a poem about trees', 'Oak'], []]);
  });

  test('lets a plan be a plan, and holds the turn that carries it out to the goal', async () => {
    const setPlanMode = (on: boolean) =>
      view.inBackEnd(({ conversations }, { task, on }) => conversations.setPlanModeActive(task, on), { task, on });
    await setPlanMode(true);
    view.provider.goals(GOAL);
    await send(PROMPT, WRITE, 'The plan');
    // The empty text belongs to the message that holds only the tool call. Nothing follows "The
    // plan", although the goal is still unmet.
    expect(await transcript()).toEqual([PROMPT, '', expect.stringMatching(/^Blocked: plan mode/), 'The plan']);
    await setPlanMode(false);
    // No new goal is scripted for this turn. The one from the planning turn is still open, so
    // "done" is sent back until the patch has run.
    await send('Go', 'done', WRITE, 'Now it is');
    expect(await goals()).toMatchObject([{ lifecycleStatus: 'completed' }]);
  });

  // Interferes while an answer is half sent. The message is not awaited at first, since its reply
  // cannot end before the release. Waiting for the first chat request makes sure that the turn is
  // under way, and requests for goals do not count among the chats.
  async function whileAnswering(interfere: () => Promise<unknown>, ...later: Reply[]) {
    const pause = hold();
    const sent = send(PROMPT, ['Half', pause], ...later);
    await expect.poll(() => view.provider.chats).toHaveLength(1);
    await interfere();
    pause.release();
    await sent;
  }

  async function steer() {
    // The id exists only while a turn is running, so this has to be called from within
    // `whileAnswering`.
    const expectedTurnId = (await view.call(turn.getState, task)).activeTurn?.turnId;
    const input = [{ type: 'text', text: 'Leave it' } as const];
    await view.call(turn.steer, { conversationId: task, deliveryMode: 'steer', expectedTurnId, input });
  }

  async function deny() {
    await view.call(permissions.setGlobalPolicy, 'apply_patch', 'deny');
    await send(PROMPT, WRITE, 'As you wish');
  }

  // Stop has no further reply in its script, because a leftover one would answer "Thanks" in place
  // of "Welcome".
  test.each([
    ['a denial', deny],
    ['a steer', () => whileAnswering(steer, 'As you wish')],
    ['Stop', () => whileAnswering(() => view.call(chat.cancel, task))],
  ])('does not overrule %s, in that turn or the next', async (_, overrule) => {
    view.provider.goals(GOAL);
    await overrule();
    expect(await send('Thanks', 'Welcome')).toMatchObject({ success: true });
    // The events are those of the whole conversation, so this one check covers both turns. The
    // goal remains open rather than being counted as met.
    expect(await logged('world_model.followthrough')).toEqual([]);
    expect(await goals()).toMatchObject([{ lifecycleStatus: 'open' }]);
  });
});
