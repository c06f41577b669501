// The settings of the real interface with 2,000 imported models, 300 automations and 5,000 documents.

import { setTimeout as sleep } from 'node:timers/promises';
import { automations, DEFAULT_EMBEDDER_ID, model, rag, settings } from '#bridge';
import { FRAME } from '#tests/program';
import { startView } from '#tests/view/start';
import { figure } from './figures';

const IMPORTED = Array.from({ length: 2000 }, (_, index) => `vendor/model-${index}`);
/**
 * 20 characters repeated 50 times, which makes the 1,000 characters named in the last figures.
 */
const TEXT = 'the quick brown fox '.repeat(50);
const KEY_INTERVAL_MS = 20;

const view = await startView();
try {
  await view.call(model.importLive, 'ollama', IMPORTED);
  // The override typed further down belongs to the active model, and the wait for its storage
  // looks under this same id.
  await view.call(model.setActive, 'vendor/model-1000');
  for (let index = 0; index < 300; index++) {
    await view.call(automations.create, { label: `Automation ${index}`, prompt: TEXT, cron: '0 9 * * *' });
  }
  const collection = await view.call(rag.collection.create, { name: 'Papers', embedderId: DEFAULT_EMBEDDER_ID });
  // The function runs in the back end, so it gets the collection's id as an argument instead of
  // capturing it. One statement writes all 5,000 rows without any real files.
  await view.inBackEnd(({ db }, collectionId) => {
    db.getDb()
      .prepare(
        `WITH RECURSIVE numbers (n) AS (SELECT 1 UNION ALL SELECT n + 1 FROM numbers WHERE n < 5000)
         INSERT INTO rag_documents (id, collection_id, source_kind, source_path, display_name, hash_sha256, status,
           chunk_count, ingested_at, updated_at)
         SELECT 'document-' || n, ?, 'file', '/papers/paper-' || n || '.pdf', 'paper-' || n || '.pdf',
           hex(randomblob(32)), 'ready', 12, n, n FROM numbers`,
      )
      .run(collectionId);
  }, collection.id);
  // Opened only now, so that the page meets the full amount of data from its first load.
  await view.open();
  const { page } = view;
  await page.locator(FRAME).waitFor();

  figure('settings, click to the first page', await clickUntil('Settings', '[role=radiogroup]'), 'ms', 'aim 300');
  const automationsMs = await clickUntil('Automations', 'ul[aria-label=Automations] button', 'tab');
  figure('settings, click to the Automations page with 300 automations', automationsMs, 'ms', 'aim 300');
  // Only leads to the Library tab, so it is not timed.
  await page.getByRole('button', { name: 'Tools & Extensions', exact: true }).click();
  const libraryMs = await clickUntil('Library', 'ul[aria-label=Collections] button', 'tab');
  const documentsMs = await clickUntil(`Papers ${DEFAULT_EMBEDDER_ID}`, '[role=rowgroup] button');
  figure('settings, click to the Library page', libraryMs, 'ms', 'aim 300');
  figure('settings, click to a collection of 5,000 documents', documentsMs, 'ms', 'aim 300');
  const modelsMs = await clickUntil('Models & Connections', '[aria-label=Models] button');
  figure('settings, click to the Models page with 2,000 imported models', modelsMs, 'ms', 'aim 300');

  await page.getByLabel('System prompt override').click();
  // The handle keeps the array in the page, where it goes on growing during the typing.
  // `jsonValue` copies it out at the end.
  const frames = await page.evaluateHandle(() => {
    const times: number[] = [];
    // Several of these requests can fall into one frame and then get the same time. Their
    // difference is 0, which leaves the maximum as it is.
    setInterval(() => requestAnimationFrame((time) => times.push(time)), 4);
    return times;
  });
  // At 20 ms a key the typing takes at least 20 s.
  await page.keyboard.type(TEXT, { delay: KEY_INTERVAL_MS });
  // The last write may follow the last key with a delay. Waiting until the whole text is stored
  // makes sure that it is counted below.
  while ((await view.call(settings.get)).modelConfig['vendor/model-1000']?.systemPromptOverride !== TEXT)
    await sleep(50);
  const times = await frames.jsonValue();
  // The first entry has no predecessor and is compared with itself. Times of 100, 116 and 182 give
  // 0, 16 and 66, so 66 is the longest.
  const longestMs = Math.max(...times.map((time, index) => time - (times[index - 1] ?? time)));
  figure('1,000 characters typed into an override, longest frame', longestMs, 'ms', 'aim 50');
  figure('1,000 characters typed into an override', view.sent(settings.set).length, 'writes', 'aim at most 50');
} finally {
  await view.stop();
}

/** Milliseconds from a click on the button to the frame after the one that first holds the selector. */
function clickUntil(name: string, selector: string, role: 'button' | 'tab' = 'button'): Promise<number> {
  // Clicks and measures inside the page, so the way between test and browser does not count. The
  // selector must not match before the click, or the wait ends at once.
  return view.page.getByRole(role, { name, exact: true }).evaluate(async (button: HTMLElement, selector) => {
    const start = performance.now();
    button.click();
    while (!document.querySelector(selector)) await new Promise(requestAnimationFrame);
    // Frame callbacks run before the frame is painted, so one more frame is needed for the content
    // to have been shown.
    await new Promise(requestAnimationFrame);
    return performance.now() - start;
  }, selector);
}
