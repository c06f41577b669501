/*
 * Brings the chat screen of a task into one state after another and hands each state to look under
 * a name. A test first prepares data, through newTask, scripted provider replies or replaced
 * bridge answers, then opens the page, and from there acts through the keyboard and buttons,
 * pushed events or the page's stores. The small locators and key helpers share the one view, and
 * typed text goes to whatever has the focus. Waiting for a text or element before a look matters,
 * because pushes and clicks reach the screen with a delay.
 */
import { beforeEach, test } from 'vitest';
import {
  chat,
  conversation,
  type FollowUp,
  type Message,
  type MessageDocument,
  plan,
  research,
  session,
  settings,
  slash,
  type ToolCallEvent,
  type ToolCallResultEvent,
  tasks,
  WAKEUP_PREFIX,
} from '#bridge';
import { useLooks, WIDE } from '#tests/looks';
import { cancelTurnsAfterEach, hold } from '#tests/view';
import { largeTable, serveVisualizations } from '#tests/visualizations';

const { view, look } = useLooks();
// A test may end with its turn still open: the reply in "a running turn" is held and the test
// never releases it.
cancelTurnsAfterEach(view);

/**
 * 198 characters without a space. It serves as title, file name, branch, command and message, to
 * show how each place copes with text that is far too long.
 */
const ENDLESS = 'delivery-attempts-'.repeat(11);

/**
 * One answer with many kinds of Markdown: heading, emphasis, link, fenced code, table, nested task
 * list, quote, rule and an overlong word. The transcript test scrolls to "A quote that", so those
 * words have to stay and must not appear in an earlier message.
 */
const ANSWER = `## What changed

Failed deliveries now get **five attempts**. The wait comes from \`backoff\` in src/retry.ts:4 and has *jitter*, so a
recovering receiver is not hit in waves. See [the notes](https://example.com/notes) and ~~the old rules~~.

\`\`\`typescript
export function backoff(attempt: number) {
  const ceiling = Math.min(500 * 2 ** attempt, 30_000);
  return ceiling * (0.5 + Math.random() / 2); // ${ENDLESS}
}
\`\`\`

| Response | Before | Now |
|---|---|---|
| 429 or 5xx | Dropped | Retried, then kept as failed |
| Other 4xx | Dropped | Kept as failed at once |

1. Store the attempt.
   - [x] with its time
   - [ ] with its body
2. Wait.

> A quote that says why.

---

${ENDLESS}

\`\`\`html
<h1>Deliveries</h1>
<p>Five attempts</p>
\`\`\`
`;

const field = () => view.page.getByRole('textbox', { name: 'Message Oskavel' });
/**
 * The exact match applies to strings only; Playwright ignores it for a regular expression. So
 * "Add" finds just the button of that name, while /^Model/ also accepts a name that goes on with
 * the current choice.
 */
const button = (name: string | RegExp) => view.page.getByRole('button', { name, exact: true });
const within = (region: string) => view.page.getByRole('region', { name: region });
const menuItem = (name: string) => view.page.getByRole('menuitem', { name });
const press = (key: string) => view.page.keyboard.press(key);
/**
 * A "\n" in the text is pressed as Enter, which is how the tests send a message.
 */
const type = (text: string) => view.page.keyboard.type(text);
/**
 * Takes the first match, since Playwright refuses to wait on a locator that finds several
 * elements, and a text may well occur twice on the screen.
 */
const shown = (text: string | RegExp) => view.page.getByText(text).first().waitFor();
const scrollTo = (text: string) =>
  view.page
    .getByText(text)
    .first()
    .evaluate((found) => found.scrollIntoView());

beforeEach(() => void view.answer(settings.isEncryptionAvailable, () => true));

/** The user and the model take turns, unless a message names its role. */
async function newTask(title: string, messages: Partial<Message>[] = []): Promise<string> {
  const { id } = await view.call(conversation.create, view.provider.model);
  await view.call(conversation.updateTitle, id, title);
  // The id and the messages are handed over as an argument, and the callback's own parameters hide
  // the outer names.
  await view.inBackEnd(
    ({ conversations, db }, { id, messages }) => {
      for (const [index, { artifacts, ...fields }] of messages.entries()) {
        // The position comes first in the id, so a test can name a message without looking it up:
        // the fifth message of a task is `4-${task}`.
        const messageId = `${index}-${id}`;
        // Even positions are the user's and odd ones the model's. A message with its own role
        // still counts as a position, so after a leading system message the next one would fall to
        // the model unless it names its role too. The fields are spread last in the saved message
        // and therefore win over these defaults.
        const role = index % 2 ? 'assistant' : 'user';
        conversations.saveMessage({ id: messageId, conversationId: id, role, content: '', ...fields });
        // Past the store, which keeps only cards whose artifact exists.
        const add = db.getDb().prepare('UPDATE messages SET artifacts = ? WHERE id = ?');
        if (artifacts) add.run(JSON.stringify(artifacts), messageId);
      }
    },
    { id, messages },
  );
  return id;
}

async function open(taskId?: string): Promise<void> {
  await view.open();
  await field().waitFor();
  if (taskId) await view.inPage(({ useChatStore }, id) => useChatStore.getState().selectConversation(id), taskId);
  // The field can be on the page before it accepts input. Requiring :read-write as well makes
  // focus wait until typing will have an effect.
  await field().and(view.page.locator(':read-write')).focus();
}

test('the transcript', async () => {
  // The name doubles as the id, so two documents of one task need different names. The size is the
  // count of characters, which equals the bytes only for plain ASCII such as these samples.
  const document = (name: string, mimeType: string, content: string): MessageDocument => ({
    ...{ id: name, name, mimeType, content, sizeBytes: content.length, createdAt: 1 },
  });
  // Covers a diagram, a chart with the values 0, 1 and 2, a table, a chart whose data is text
  // where rows belong, and a card with an overlong title.
  const cards = serveVisualizations(view, {
    Diagram: ['mermaid', 'flowchart LR\n  Send --> Answer{503?} --> Wait --> Send'],
    Chart: [
      'chart',
      { type: 'bar', xKey: 'day', yKeys: ['lost'], data: ['Mon', 'Tue', 'Wed'].map((day, lost) => ({ day, lost })) },
    ],
    Table: ['table', largeTable(40, 9)],
    Broken: ['chart', { type: 'bar', xKey: 'x', yKeys: ['y'], data: 'a text' }],
    [ENDLESS]: ['html', '<b>Bold</b>'],
  });
  const task = await newTask('Retry failed webhook deliveries', [
    { content: `Webhooks are lost on a 503.\n\n[Attachment log.txt]\n${ENDLESS}` },
    { content: ANSWER, reasoning: 'The receiver answers 503 while it restarts.', model: view.provider.model },
    { content: '<seed_context source="task" kind="message" from_message_id="abcdef123">The answer</seed_context>' },
    { documents: [document('notes.md', 'text/markdown', '# Notes'), document(`${ENDLESS}.csv`, 'text/csv', 'a,b')] },
    { content: 'Draw it.' },
    { content: 'Here it is.', artifacts: cards },
    { role: 'system', content: 'The provider refused the request: 429.' },
  ]);
  // The anchors are the first message and "Draw it.", the fifth, by the ids that newTask builds.
  await view.call(session.markChapter, { conversationId: task, title: 'Backoff', anchorMessageId: `0-${task}` });
  await view.call(session.markChapter, { conversationId: task, title: ENDLESS, anchorMessageId: `4-${task}` });
  await open(task);
  // This is the last of the seven messages, so the ones above it have been given to the page as
  // well. The looks then work upwards from the end.
  await shown('The provider refused');
  await look('task-cards-end');
  await scrollTo('Draw it.');
  await look('task-cards');
  await scrollTo('A quote that');
  await look('task-answer-end');
  await scrollTo('Webhooks are lost');
  await button(/^Reasoning/).click();
  await look('task-answer');
  await press('Control+g');
  await view.page.getByRole('dialog', { name: 'Jump to chapter' }).waitFor();
  await look('task-chapters');
  await press('Escape');
  // The first word of the button names the look, giving task-fork and task-pin. Escape closes what
  // the button opened, so that it does not cover the next button.
  for (const name of ['Fork from here', 'Pin as memory chapter']) {
    await button(name).first().click();
    await look(`task-${name.split(' ')[0]!.toLowerCase()}`);
    await press('Escape');
  }

  await scrollTo('notes.md');
  await button('Open in').first().click();
  await look('task-open-in', [WIDE]);
  await press('Escape');
});

test('the editor of an artifact', async () => {
  const args = { type: 'html', title: 'Fruit', content: '<p>apple</p>\n'.repeat(40), fallbackText: 'Forty apples' };
  // The first reply calls the tool, and the second is what the model says once it has the tool's
  // result. Both must be scripted before the message is sent.
  view.provider.script({ call: 'create_visualization', args }, 'Here it is.');
  await open(await newTask('Fruit'));
  await type('Draw\n');
  await shown('Here it is.');
  await within('Transcript').getByRole('button', { name: 'Edit' }).click();
  await view.page.getByText('revision 1 ·').waitFor();
  await view.page.getByLabel('Direct replacement').fill(`plum ${ENDLESS}`);
  await button('Preview direct edit').click();
  // The added line shows that the preview has arrived; a look straight after the click could miss
  // it.
  await view.page.getByRole('article').filter({ hasText: '+ plum' }).waitFor();
  await look('task-editor');
});

test('a running turn', async () => {
  const task = await newTask('Retry failed webhook deliveries');
  // The hold is never released, so the reply stops after its first sentence and the turn keeps
  // running through all the looks below.
  view.provider.script(['Failed deliveries now get **five attempts**.', hold()]);
  await open(task);
  await type('Go\n');
  await shown('Failed deliveries now');
  await look('task-running');
  await view.call(plan.enterMode, task);
  await shown('No plan yet');
  await button('Collapse panel').click();
  for (const text of ['Then note the new retry rules in the changelog.', ENDLESS]) {
    await view.inPage(({ useChatStore }, text) => useChatStore.getState().submitFollowUp(text, 'queue'), text);
  }
  await view.inPage(({ useChatStore }) => useChatStore.getState().submitFollowUp('Use tabs', 'steer'));
  // Fields that both spawned tasks share. One is then pushed with a worktree path and a short
  // title, the other with null and an overlong title.
  const spawned = { sourceConversationId: task, conversationId: task, tldr: 'Keeps the log short', branch: ENDLESS };
  await view.push(tasks.onSpawned, { taskId: 'a', title: 'Prune the log', worktreePath: '/tmp/a', ...spawned });
  await view.push(tasks.onSpawned, { taskId: 'b', title: ENDLESS, worktreePath: null, ...spawned });
  await look('task-follow-ups');

  await within('Follow-up Queue').getByRole('button', { name: 'Edit' }).last().click();
  await button('Choose Steer or Queue').click();
  await look('task-deliveries');
  await press('Escape');
  await button('Dismiss all').click();
  await button(/Details$/).click();
  await look('task-status');
});

test('notices, approvals and a draft that came back', async () => {
  const conversationId = await newTask('Background work', [
    {
      role: 'system',
      content: 'Compressed 12 earlier messages.\n<conversation_summary>Retries</conversation_summary>',
    },
    { role: 'user', content: `${WAKEUP_PREFIX} Check the deploy\nLook at the build.` },
    { role: 'assistant', content: 'It is green.' },
  ]);
  // The fork link is written straight to the table. The values go in the order of the
  // placeholders: first the parent, created here with an overlong title, then the task that is
  // opened.
  await view.inBackEnd(
    ({ db }, ids) =>
      void db
        .getDb()
        .prepare('UPDATE conversations SET forked_from_id = ? WHERE id = ?')
        .run(...ids),
    [await newTask(ENDLESS), conversationId],
  );
  // Only the next call is refused, so opening the task fails and "Retry task" then loads it.
  // Placed after open, the refusal would come too late for the first load.
  view.refuseNext(conversation.getMessages, 'The disk is full');
  await open(conversationId);
  await look('task-failed', [WIDE]);
  await button('Retry task').click();
  await button('Lineage').click();
  await shown('It is green.');

  const counts = { sourcesFound: 9, sourcesFetched: 3, claimsExtracted: 0, claimsAccepted: 0, claimsDisputed: 0 };
  const run = { runId: 'r', conversationId, elapsedMs: 42_000, ...counts };
  await view.push(research.onProgress, { ...run, stage: 'reading' });
  const event = { kind: 'agent:run:notify', conversationId, createdAt: Date.now() };
  await view.push(chat.onAsyncEvent, { ...event, id: 'a', title: 'Agent', message: 'Finished the search' });
  await view.push(chat.onAsyncEvent, { ...event, id: 'b', title: ENDLESS, message: ENDLESS });
  // Puts a single recovered follow-up in place of the whole list. The cast stands in for the
  // fields that the draft leaves out.
  await view.inPage(({ useChatStore }) => {
    const draft = { id: 'a', deliveryMode: 'steer', status: 'recovered', input: [{ type: 'text', text: 'Use tabs' }] };
    useChatStore.setState({ followUps: [{ ...draft, recoveryReason: 'The turn was cancelled' } as FollowUp] });
  });
  await look('task-notices');

  await view.inPage(({ useInlineApprovalsStore }, conversationId) => {
    const tool = { toolId: 'shell_command', name: 'shell_command', serverId: 'internal' };
    const call = { ...tool, providerKind: 'native', conversationId } as const;
    const { push } = useInlineApprovalsStore.getState();
    push({ ...call, callId: 'a', risks: ['write', 'network'], args: { command: 'npm test -- retry' } });
    // The command is spelled out here, 540 characters long, because only the conversation id is
    // passed into the callback.
    push({ ...call, callId: 'b', risks: [], args: { command: 'delivery-attempts-'.repeat(30) } });
  }, conversationId);
  await look('task-approvals');
});

test('the composer and its menus', async () => {
  const command = (name: string, description: string) => ({ name, description, args: [], body: '', filePath: '' });
  // Both names begin with "re", so typing "/re" further down has two commands to offer.
  view.answer(slash.list, () => [
    { ...command('review', 'Reads the changes'), source: 'user', hidden: false },
    { ...command('release-notes', ENDLESS), source: 'user', hidden: false },
  ]);
  await open(await newTask('Compose'));
  await view.inPage(({ useChatStore }, endless) => {
    const file = { content: '', previewText: '', mimeType: '', size: 12_000_000 };
    const picture =
      'data:image/svg+xml,<svg xmlns="http://www.w3.org/2000/svg"><rect width="99" height="99" fill="teal"/></svg>';
    // One attachment for each state: plain text, an image with its picture inline, one at 62
    // percent of its embedding, and one with an error.
    useChatStore.getState().addAttachments([
      { ...file, clientId: 'a', name: 'notes.txt', kind: 'text' },
      { ...file, clientId: 'b', name: 'sketch.svg', kind: 'image', content: picture },
      { ...file, clientId: 'c', name: endless, kind: 'rag-pending', ragPhase: 'embedding', ragProgress: 0.62 },
      { ...file, clientId: 'd', name: 'scan.tiff', kind: 'binary', error: 'The file is too large' },
    ]);
  }, ENDLESS);
  // The promise of writeText is returned to evaluate, so the 40 lines are on the clipboard before
  // Control+v is pressed.
  await view.page.evaluate((code) => navigator.clipboard.writeText(code), 'const a = { b: 1 };\n'.repeat(40));
  await press('Control+v');
  await shown('That looks like code');
  await look('task-attachments');
  await button('Paste inline').click();
  await look('task-long-prompt');
  // Empties the prompt, so that the menus are not shown above forty lines of code.
  await field().fill('');

  for (const [name, picture] of [
    ['Add', 'add'],
    [/^Model/, 'models'],
    [/^Working mode/, 'modes'],
    ['Default permissions', 'permissions'],
    [/^Task context/, 'context'],
  ] as const) {
    await button(name).click();
    await look(`task-menu-${picture}`);
    await press('Escape');
  }
  await button('Add').click();
  await menuItem('Keyboard help').click();
  await look('task-keys');
  await press('Escape');
  // The help was opened from a menu, so the focus is put back in the field before "/re" is typed.
  await field().focus();
  await type('/re');
  await view.page.getByRole('listbox').getByRole('option').first().waitFor();
  await look('task-commands');
  await field().fill('');
  await type('@none');
  await shown('No file matches');
  await look('task-mentions', [WIDE]);
});

test('the activity', async () => {
  const task = await newTask('Activity');
  await open(task);
  await button(/^Tool activity/).click();
  await look('task-activity-empty', [WIDE]);
  const call = { conversationId: task, serverId: 'internal', risks: [], providerKind: 'native' as const, args: {} };
  // The fields are spread last, so a call can replace the defaults, such as its empty risks and
  // arguments. The callId is what ties a later end to this start.
  const start = (callId: string, toolName: string, fields?: Partial<ToolCallEvent>) =>
    view.push(chat.onToolCall, { ...call, title: toolName, callId, toolName, startedAt: Date.now(), ...fields });
  const end = (callId: string, result: string, status: ToolCallResultEvent['status'] = 'success') =>
    view.push(chat.onToolCallResult, { conversationId: task, callId, result, status, duration: 4100 });
  // Iterating the string gives the ids a, b and c: three finished reads in a row.
  for (const id of 'abc') {
    await start(id, 'read_file', { risks: ['read'], args: { path: id } });
    await end(id, 'Text');
  }
  await start('lint', 'shell_command', { risks: ['write'], args: { command: `npm run lint ${ENDLESS}` } });
  await end('lint', ENDLESS, 'error');
  await start('patch', 'pr_patch_propose');
  await end('patch', JSON.stringify({ id: 'p1', status: 'pending', patch: '+old' }));
  const agents = ['researcher', 'reviewer', 'coder'].map((role) => ({ role }));
  // No end follows for this call, so it is still running in the looks, with three roles.
  await start('run', 'multi_agent_run', { args: { tasks: agents } });
  await look('task-activity');
  // The wheel scrolls what lies under the mouse, hence the hover first.
  await view.page.getByRole('dialog', { name: 'Turn activity' }).hover();
  await view.page.mouse.wheel(0, 5000);
  await look('task-activity-end', [WIDE]);
});

test('the first key', async () => {
  await view.call(settings.deleteProviderKey, 'openai');
  view.answer(settings.isEncryptionAvailable, () => false);
  // Starts from the list that view.call returns and changes two fields, so that no provider has a
  // key and none can do without one.
  view.answer(settings.listProviderKeys, async () =>
    (await view.call(settings.listProviderKeys)).map((provider) => ({
      ...provider,
      hasKey: false,
      keyOptional: false,
    })),
  );
  // Calls view.open itself, because the open helper would also wait for the message field and
  // focus it.
  await view.open();
  await shown('Plaintext storage');
  await look('task-first-key');
});
