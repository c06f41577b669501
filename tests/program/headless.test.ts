/*
 * Runs a task from the command line, without a window, and checks the exit status, both output
 * streams and what is stored. The tests write the history straight into the database, and the
 * launcher then starts a process on the same user data folder. A scripted provider hands out its
 * replies in the order of the requests, so a test with two processes must settle which one asks
 * first.
 */
import { randomUUID } from 'node:crypto';
import { once } from 'node:events';
import { beforeEach, expect, test } from 'vitest';
import { chat, conversation } from '#bridge';
import { addMemory, createConversation, getMessages, type NewMessage, saveMessage } from '#services/conversations';
import { getDb } from '#services/db';
import { useDatabase } from '#tests/database';
import { runLauncher, startLauncher } from '#tests/launcher';
import { useProvider } from '#tests/provider';
import { launchProgram } from '#tests/running';

const desktop = useDatabase();
const provider = useProvider();
let task: string;

const run = (...args: string[]) => runLauncher(desktop.userData, ['run', ...args]);
const say = (role: NewMessage['role'], content: string, more?: Partial<NewMessage>) =>
  saveMessage({ id: randomUUID(), conversationId: task, role, content, ...more }).id;

beforeEach(() => {
  task = createConversation(provider.model).id;
});

test('a compressed task is continued beside the open program, whose running turn is left alone', async () => {
  const folded = say('user', 'An old request');
  const summary = say('system', 'What came before, in short');
  // Marks the old request as folded into the summary. The expected request below has the summary
  // in its system prompt and no trace of the old text.
  getDb().prepare('UPDATE messages SET compressed_into = ? WHERE id = ?').run(summary, folded);
  const call = { id: 'c1', type: 'function', function: { name: 'shell_command', arguments: '{}' } } as const;
  say('assistant', '', { toolCalls: [call] });
  // 15 characters times 20,000 make 300,000. The expectation below allows at most 20,000 between
  // the heading and the next question, so the result has to be shortened.
  say('tool', 'a long listing\n'.repeat(20_000), { toolCallId: 'c1' });
  say('user', 'And now?');
  addMemory('The user likes herons');

  const program = await launchProgram({ userData: desktop.userData });
  const busyTask = createConversation(provider.model).id;
  provider.script({ stall: true }, [{ reasoning: 'hm' }, 'Now this.']);
  program.ask(chat.send, { conversationId: busyTask, model: provider.model, content: 'Wait' }).catch(() => {});
  // The stalling reply is meant for the open program. Starting the run before that request has
  // arrived could give it the stall instead.
  await expect.poll(() => provider.chats).toHaveLength(1);

  const { status, stdout } = await run('--conv', task, '--json');
  const reply = (await program.call(conversation.getMessages, task)).at(-1)!;
  expect(reply).toMatchObject({ role: 'assistant', content: 'Now this.', reasoning: 'hm', model: provider.model });
  expect(status).toBe(0);
  // Compares entries and not the object, because toEqual on an object would ignore the order of
  // the keys.
  expect(Object.entries(JSON.parse(stdout))).toEqual([
    ['success', true],
    ['mode', 'conversation'],
    ['conversationId', task],
    ['messageId', reply.id],
    ['model', provider.model],
    ['output', 'Now this.'],
    ['durationMs', expect.any(Number)],
  ]);

  const { messages, tools, stream } = provider.chats[1]!;
  expect([tools, stream]).toEqual([undefined, undefined]);
  // No tools are offered, so the earlier call and its result are retold as plain text. The result
  // and the question after it share one user message, and "Continue." comes first so that user and
  // assistant alternate.
  expect(messages).toEqual([
    { role: 'system', content: expect.stringMatching(/1\. The user likes herons.*What came before, in short$/s) },
    { role: 'user', content: 'Continue.' },
    { role: 'assistant', content: '{"action":"shell_command","input":{}}' },
    { role: 'user', content: expect.stringMatching(/^Result of shell_command:.{1,20000}And now\?$/s) },
  ]);
  // The single row belongs to the open program. The run has neither added a turn of its own nor
  // treated the running one as left over from a crash.
  expect(getDb().prepare('SELECT status FROM conversation_turns').pluck().all()).toEqual(['running']);
});

test('a reply of 1 MB arrives whole through a pipe, and a reader may close the pipe early', async () => {
  // The pair takes 3 bytes in UTF-8, so the reply has 1,050,000. The two-byte letter would also
  // show a character broken between two pieces of output.
  const reply = 'é-'.repeat(350_000);
  provider.otherwise(reply);
  say('user', 'Write a lot');
  const { status, stdout } = await run(`--conv=${task}`);
  const [head, output] = stdout.split('\n\n');
  expect(head).toMatch(new RegExp(`^Conversation: ${task}\nModel: scripted\nDuration: \\d+ ms$`));
  // Compared to a boolean first, so that a failure doesn't print a megabyte of difference.
  expect([status, output === `${reply}\n`]).toEqual([0, true]);

  say('user', 'Once more');
  const child = startLauncher(desktop.userData, ['run', '--conv', task]);
  // Closes the reading end after the first piece. The writes that follow meet a broken pipe, which
  // must still end in status 0 and without a signal.
  child.stdout.once('data', () => child.stdout.destroy());
  expect(await once(child, 'exit')).toEqual([0, null]);
});

test('a failure ends with status 1, is told on standard error alone, and saves nothing', async () => {
  const empty = createConversation(provider.model).id;
  say('user', 'Go');
  provider.script({ status: 400, message: 'The model refuses.' });
  // One scripted refusal is enough, since just the fifth case gets as far as the model. In the
  // third, "--json" is taken as the value of --conv, so the error is about an unknown conversation
  // and is told as plain text.
  const failures = [
    [['--conv', task, '--automation', 'a'], 'Error: choose one: --conv or --automation'],
    [['--json'], '{\n  "success": false,\n  "error": "run requires --conv <conversationId> or --automation <id>"\n}'],
    [['--conv', '--json'], 'Error: conversation not found'],
    [['--conv', empty], 'Error: conversation has no messages to continue'],
    [['--conv', task], 'Error: 400 The model refuses.'],
    [['--automation', 'a'], 'Error: automation not found'],
  ] as const;
  for (const [args, told] of failures) {
    const { stderr, ...ending } = await run(...args);
    // Compares just the end of standard error, as long as the message and its newline, so other
    // output may come before it.
    expect({ ...ending, told: stderr.slice(-told.length - 1) }).toEqual({ status: 1, stdout: '', told: `${told}\n` });
  }
  expect(getMessages(task)).toHaveLength(1);
});
