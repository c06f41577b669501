// Research in real turns of the real program: the guard, the page parser and the embedding runtime are all at work.

import { beforeEach, expect, test } from 'vitest';
import { chat, conversation, type InputItem, research, settings } from '#bridge';
import { connectToInternet, status, useInternet } from '#tests/internet';
import { ASKS, PRIVATE_SERVER, playResearch, SEARCH_SERVICE, WAITING_STAGES } from '#tests/research';
import { installTinyModel } from '#tests/tiny-model';
import { useView } from '#tests/view';

const view = useView();
const internet = useInternet();
let task: string;

const QUESTION = 'What is the longest bridge?';

/**
 * Uses ask and not call, because the tests compare the whole answer with its success and error
 * fields, also when the turn fails.
 */
const send = (content: string, input?: InputItem[]) =>
  view.ask(chat.send, { conversationId: task, model: view.provider.model, content, input });
const contents = async () => (await view.call(conversation.getMessages, task)).map(({ content }) => content);
const reports = async () => (await view.call(research.list)).artifacts;
/** The stages and the ends of turns that the page was told of. */
const told = () => view.page.evaluate<string[]>('told');

// The page must be open before the listeners are attached, because the list of what it was told
// lives in its window. The back end is pointed at the test internet before a test sends anything.
beforeEach(async () => {
  installTinyModel(view.userData);
  await view.call(settings.set, { deepResearch: { providerCascade: ['wikipedia'] } });
  task = (await view.call(conversation.create, view.provider.model)).id;
  await view.open();
  await view.inBackEnd(connectToInternet, internet.origin);
  // A stage that is reported several times in a row is noted once, so planning, planning,
  // searching becomes planning, searching. Final messages and the ends of turns go into the same
  // list, which keeps their order relative to the stages.
  await view.page.evaluate(() => {
    const told: string[] = [];
    Object.assign(window, { told });
    window.api.research.onProgress(({ stage }) => told.at(-1) === stage || told.push(stage));
    window.api.chat.onDone(({ message }) => told.push(message.content));
    window.api.chat.onTurnSettled(({ status }) => told.push(`turn ${status}`));
  });
});

async function type(text: string): Promise<void> {
  const field = view.page.getByRole('textbox', { name: 'Message Oskavel' });
  await field.fill(text);
  await field.press('Enter');
}

test('"/research" in the composer ends in a report that cites only what was read', async () => {
  playResearch(view.provider, internet);
  await type('/research How long is the bridge?');
  // The end of the turn is the last entry expected, so the exact comparison below sees a finished
  // list.
  await expect.poll(told, { timeout: 100_000 }).toContain('turn completed');

  const { filename } = (await reports())[0]!;
  expect(await told()).toEqual([
    ...WAITING_STAGES,
    'writing-artifact',
    'done',
    `Some say 1,380 m [3], others 1,280 m [1, 2].

**Sources:** 4 (1 accepted, 1 single-source, 1 disputed) · Providers: wikipedia

[Open full report](artifact://research/${filename})`,
    'turn completed',
  ]);
  await view.page.getByRole('link', { name: 'Open full report' }).waitFor();

  const { content } = await view.call(research.read, filename);
  // Cited sources come first, in the order in which the report cites them: 3, then 1 and 2. Source
  // 6 was not cited and follows. Numbers are kept and not closed up, so 4 and 5 are simply absent.
  expect(content.split('## Sources\n\n')[1]?.match(/^\[\d\] \S+/gm)).toEqual([
    '[3] [c](https://c.example/)',
    '[1] [a](https://a.example/)',
    '[2] [b](https://b.example/)',
    '[6] [f](https://f.example/)',
  ]);
  // The last model call is the second attempt at the report. It repeats the list of sources and
  // names index 4, which the first attempt cited without being allowed to.
  const secondTry = view.provider.chats.at(-1)?.messages[1]?.content;
  expect(secondTry).toContain('[3] c — c.example\n[6] f — f.example');
  expect(secondTry).toContain('Your previous report cited indices 4 which are NOT');
  // This page was requested and yet is not among the sources above, so a request alone does not
  // make a source. The private address must not even be requested.
  expect(internet.requests.map(({ url }) => url)).toContain('https://e.example/');
  expect(internet.requests.map(({ url }) => url)).not.toContain(PRIVATE_SERVER);
});

test.each(WAITING_STAGES)('Stop while %s ends the run and its model calls, and leaves no file', async (stage) => {
  // Reports of earlier runs may still be listed, so the end of the test compares with this list
  // and not with an empty one.
  const before = await reports();
  // Given a stage, playResearch answers with a promise that settles once the run has got there, so
  // the cancellation lands in that stage.
  const reached = playResearch(view.provider, internet, stage);
  // The turn is not awaited here, because it stands still in the chosen stage until it is
  // cancelled.
  const sent = send('/research How long is the bridge?');
  await reached;
  const calls = view.provider.chats.length;
  await view.call(chat.cancel, task);

  expect(await sent).toEqual({ success: false, error: 'user-interrupt' });
  // The last three entries may arrive in any order, so both sides are sorted before they are
  // compared.
  await expect.poll(async () => (await told()).slice(-3).sort()).toEqual([stage, 'cancelled', 'turn cancelled'].sort());
  // A cancelled run must also close its requests to the provider, not just ignore their answers.
  await expect.poll(() => view.provider.requests.filter(({ open }) => open)).toEqual([]);
  view.provider.script('Hello');
  await send('Hi');
  // The count was taken before the cancellation. Exactly one more call means that the ordinary
  // turn made it and the cancelled run made none.
  expect(view.provider.chats).toHaveLength(calls + 1);
  expect(await view.call(research.list)).toEqual({ activeRuns: [], artifacts: before });
});

test("the banner's Cancel stops a run that the classifier chose, and no ordinary turn follows", async () => {
  view.provider.when(ASKS.route, '{"shouldResearch": true, "confidence": 0.9}');
  const reached = playResearch(view.provider, internet, 'planning');
  await type(QUESTION);
  await reached;
  await view.page.getByRole('button', { name: 'Cancel', exact: true }).click();
  await expect.poll(told).toEqual(['planning', 'cancelled', 'turn cancelled']);
  // One call is the classifier's and one is the planner's. A third would be the ordinary turn that
  // must not follow.
  expect(view.provider.chats).toHaveLength(2);
});

test("without a key for the default model, the task's model routes and answers", async () => {
  const question = 'What is the difference between let and const?';
  // Replies are used up in order: the first goes to the routing question and the second to the
  // turn itself. Only the second may show up among the messages of the task.
  view.provider.script('{"shouldResearch": false}', 'One can be assigned again.');
  await send(question);
  expect(await contents()).toEqual([question, 'One can be assigned again.']);
  expect(internet.requests).toEqual([]);
});

test('a failed run fails the message only when the user asked for research', async () => {
  view.provider.when(ASKS.route, '{"shouldResearch": true, "confidence": 0.9}');
  // Searching works, but each request to extract claims is refused, so the run fails late, after
  // it has read its sources.
  view.provider.when(ASKS.claims, { status: 429, message: 'Slow down' });
  playResearch(view.provider, internet);
  view.provider.otherwise('From memory');
  // The classifier chose this run, so its failure is passed over and the model answers from
  // memory. With the command, the same failure becomes the error of the turn.
  expect(await send(QUESTION)).toMatchObject({ success: true });
  expect(await send('/research Why?')).toEqual({
    success: false,
    error: expect.stringMatching(/^No factual claims were extracted from the sources\. .*Slow down/),
  });

  // Now the search itself fails. This is handled otherwise than missing claims: the task gets a
  // note with the reason, and an ordinary answer follows.
  internet.serve(SEARCH_SERVICE, status(503));
  await send('/research How?');
  // The stored questions have lost their command. "Why?" has no answer after it because its turn
  // failed, and no note stands before the first "From memory". The s flag lets the pattern run
  // across the line breaks of the note.
  expect(await contents()).toEqual([
    ...[QUESTION, 'From memory', 'Why?', 'How?'],
    expect.stringMatching(/^Deep research fallback: .*• "bridge length" → wikipedia: .*HTTP 503/s),
    'From memory',
  ]);
});

test('an attachment is never the question, and its message is researched only on request', async () => {
  const withFile = (text: string) =>
    send(text, [
      { type: 'text', text },
      { type: 'text', text: '[PDF a.pdf]\nThe history of bridges' },
    ]);
  // A single reply is scripted. If the classifier were asked about this message, it would use that
  // reply up and a further request would show in the list below.
  view.provider.script('Read');
  await withFile(QUESTION);
  // The refusal ends the research at its first model call, whose last message is all that the test
  // needs.
  view.provider.script({ status: 400 });
  await withFile('/research Why?');
  // The ordinary turn sends the text and the attachment joined by a blank line. The research run
  // is given only the text, without the command and without the attachment.
  expect(view.provider.chats.map(({ messages }) => messages.at(-1)?.content)).toEqual([
    [{ type: 'text', text: `${QUESTION}\n\n[PDF a.pdf]\nThe history of bridges` }],
    'Why?',
  ]);
  expect((await contents()).at(-1)).toBe('Why?\n\n[PDF a.pdf]\nThe history of bridges');
});
