// Typing in the real interface under load: a task of 5,000 messages streams 500 chunks a second, and its draft holds
// 200 KB of text, a picture of 8 MB and a PDF whose indexing reports progress twice a second.

import { setTimeout as sleep } from 'node:timers/promises';
import { type ComposerAttachment, chat, conversation, rag, settings } from '#bridge';
import { startView } from '#tests/view/start';
import { looksLikeCode } from '../../ui/composer/paste/looks-like-code';
import { startScriptedProvider } from '../provider/server';
import { figure, round } from './figures';

/**
 * 200 keys, which take 20 seconds at one every 100 ms.
 */
const KEYS = 'the quick brown fox '.repeat(10);
const KEY_INTERVAL_MS = 100;
const PROGRESS_INTERVAL_MS = 500;
/**
 * The line has 50 characters with its two line feeds, so 4,000 of them make 200,000.
 */
const DRAFT = 'A line of the draft, as long as lines often are.\n\n'.repeat(4000);

// Runs in this process before the browser starts, so nothing else competes for the time. The
// second text is 666,666 times three characters plus four line feeds, 2,000,002 in all.
for (const [name, text] of [
  ['blank lines', '\n'.repeat(2_000_000)],
  ['"<a "', `${'<a '.repeat(666_666)}\n\n\n\n`],
] as const) {
  const start = performance.now();
  looksLikeCode(text);
  figure(`looksLikeCode, 2 MB of ${name}`, performance.now() - start, 'ms', 'aim 50');
}

const page = new URL('../../ui/composer/input/chat-input.test-page.tsx', import.meta.url);
const view = await startView<typeof import('../../ui/composer/input/chat-input.test-page')>({ page });
const provider = await startScriptedProvider();

try {
  const id = await openStreamingTask();
  // Installed once the task is open, so neither the key pressed there nor the draft stored there
  // is counted.
  await view.page.evaluate(watchTyping);
  let isTyping = true;
  // Runs beside the typing and looks at isTyping before each push, so it ends at most one interval
  // after the flag falls.
  const indexing = (async () => {
    for (let progress = 0.01; isTyping; progress += 0.01) {
      const job = { jobId: 'job', documentId: 'document', displayName: 'manual.pdf' };
      await view.push(rag.document.onProgress, { ...job, phase: 'embedding', progress });
      await sleep(PROGRESS_INTERVAL_MS);
    }
  })();

  // A person's next key does not wait for the page.
  const presses = [];
  for (const key of KEYS) {
    await sleep(KEY_INTERVAL_MS);
    // Collected instead of awaited: if the page falls behind, the keys still come every 100 ms and
    // the delay shows in the figures.
    presses.push(view.page.keyboard.type(key));
  }
  const lastKeyAt = performance.now();
  await Promise.all(presses);
  // The draft counts as saved when the back end's database holds its full length. Asking every 50
  // ms can add about that much to the figure.
  while (!(await isSaved(id))) await sleep(50);
  const savedMs = performance.now() - lastKeyAt;
  // The progress loop has to finish before the view is stopped, as it pushes through that view.
  isTyping = false;
  await indexing;

  const { paintMs, draftBytes } = await view.page.evaluate(() => Reflect.get(window, 'typing') as Typing);
  paintMs.sort((a, b) => a - b);
  // With 200 sorted times these are the ones at index 100 and 190. The zeros stand in if no key
  // was recorded.
  const [median = 0, p95 = 0] = [0.5, 0.95].map((share) => paintMs[Math.floor(paintMs.length * share)]);
  figure('key press to paint under load, p95', p95, 'ms', `aim 50; median ${round(median)}`);
  figure('last key to the saved draft', savedMs, 'ms', 'aim 1000');
  figure(`sent to save the draft during ${KEYS.length} keys`, draftBytes / 1e6, 'MB');
} finally {
  await view.stop();
  await provider.close();
}

async function openStreamingTask(): Promise<string> {
  await view.call(settings.set, provider.settings);
  const { id } = await view.call(conversation.create, provider.model);
  await view.inBackEnd(({ db }, id) => {
    db.getDb().exec(`
      WITH RECURSIVE n(i) AS (SELECT 1 UNION ALL SELECT i + 1 FROM n WHERE i < 5000)
      INSERT INTO messages (id, conversation_id, role, content, created_at)
        SELECT 'message-' || i, '${id}', iif(i % 2, 'user', 'assistant'), 'A short message, number ' || i, i FROM n`);
  }, id);
  const file = { previewText: '', size: 8_000_000 };
  // Base64 makes four characters of three bytes, so the 8 MB picture is a string of about 10.7
  // million characters in the draft.
  const picture = `data:image/png;base64,${Buffer.alloc(file.size).toString('base64')}`;
  // The PDF waits for the ingest job "job", the id that the progress events above carry.
  const attachments: ComposerAttachment[] = [
    { ...file, clientId: 'a', name: 'photo.png', kind: 'image', mimeType: 'image/png', content: picture },
    { ...file, clientId: 'b', name: 'manual.pdf', kind: 'rag-pending', mimeType: '', content: '', ingestJobId: 'job' },
  ];
  // Stored before the view opens, so that the page has to load the whole draft as it would after a
  // restart.
  await view.call(conversation.setDraft, id, { text: DRAFT, attachments });

  await view.open();
  const field = view.page.locator('[data-chat-input]');
  await field.waitFor();
  // Playwright has the browser copy every socket message to it, and has no switch for that.
  const { delegate } = Reflect.get(view.page, '_connection').toImpl(view.page);
  await delegate._mainFrameSession._client.send('Network.disable');
  await view.inPage(({ useChatStore }, id) => useChatStore.getState().selectConversation(id), id);

  // 60,000 chunks at 2 ms each last two minutes, well beyond the 20 seconds of typing. Every 60th
  // chunk ends a paragraph, so the answer grows in blocks and not as one endless line.
  const steps = Array.from({ length: 500 * 120 }, (_, at) => (at % 60 === 59 ? 'end.\n\n' : 'word '));
  provider.otherwise({ steps, paceMs: 2 });
  // The turn is still streaming when the view stops. The empty handler keeps a rejection at that
  // point from ending the process.
  view.ask(chat.send, { conversationId: id, model: provider.model, content: 'Go' }).catch(() => {});
  // The text spans two chunks, so once it shows, the stream has reached the page.
  await view.page.getByText('word word').first().waitFor();
  // Focuses the field and puts the caret at the end of the draft. The keys typed later go to
  // whatever has the focus.
  await field.press('Control+End');
  await sleep(1000);
  return id;
}

/**
 * Compares lengths, not texts: 200,000 characters of draft and 200 keys make 200,200. A task
 * without a saved draft yields undefined, which counts as not saved.
 */
function isSaved(id: string): Promise<boolean> {
  return view.inBackEnd(
    ({ db }, { id, length }) =>
      db
        .getDb()
        .prepare("SELECT length(value) FROM composer_drafts WHERE owner_id = ? AND field = 'text'")
        .pluck()
        .get(id) === length,
    { id, length: DRAFT.length + KEYS.length },
  );
}

interface Typing {
  paintMs: number[];
  draftBytes: number;
}

/** Runs in the page. A message that is posted in an animation frame arrives once that frame is painted. */
function watchTyping(): void {
  const typing: Typing = { paintMs: [], draftBytes: 0 };
  Object.assign(window, { typing });
  // The event's timeStamp and performance.now() share one clock, so the difference also includes
  // the time the key waited for a busy page. Each key has a channel of its own, which keeps
  // overlapping keys apart.
  addEventListener('keydown', ({ timeStamp }) => {
    const { port1, port2 } = new MessageChannel();
    port1.onmessage = () => typing.paintMs.push(performance.now() - timeStamp);
    requestAnimationFrame(() => port2.postMessage(null));
  });
  // Replaced on the prototype, because the page's socket is already open and looks `send` up there
  // at each call.
  const { send } = WebSocket.prototype;
  WebSocket.prototype.send = function (frame) {
    // The channel's name stands near the start of a frame, so a search of 200 characters avoids
    // scanning megabytes while typing is timed.
    if (typeof frame === 'string' && frame.slice(0, 200).includes('conversation:setDraft'))
      typing.draftBytes += frame.length;
    send.call(this, frame);
  };
}
