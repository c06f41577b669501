/*
 * Times two ways of choosing files: the program's own dialog on a folder of 10,000 entries, and a
 * file input that is given a file of 100 MB. The dialog is opened from inside a probed program and
 * then driven through its page, with a bare readdir of the same folder beside it. The second part
 * uses a bare page, started once that program has stopped.
 */
import { readdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { revealDialogs } from '#tests/dialogs';
import { PROBED, probe } from '#tests/probe';
import { startProgram } from '#tests/program';
import { tempFolder } from '#tests/temp';
import { startBarePage } from './bare-page';
import { figure, measure, round } from './figures';

const folder = tempFolder();
for (let index = 0; index < 10_000; index++) writeFileSync(join(folder, `file ${index}.md`), '');
const program = await startProgram({ entry: PROBED, env: { HOME: tempFolder() } });
const { page } = program;
await revealDialogs(page);

// The dialog's result is dropped, so the probe does not wait for a choice that is never made.
await probe(program, ({ dialogs }) => void dialogs.openFiles({}));
await page.getByRole('textbox', { name: 'Path' }).fill(folder);
/**
 * Ends when the first option is in the list, not when all 10,000 are.
 */
const shown = await measure(async () => {
  await page.keyboard.press('Enter');
  await page.waitForFunction((list) => list?.querySelector('[role=option]'), await page.$('[role=listbox]'));
});
const raw = await measure(() => readdirSync(folder, { withFileTypes: true }));
figure('dialog, folder of 10,000 entries shown', shown.ms, 'ms', `readdir alone ${round(raw.ms)} ms`);
await program.stop();

const large = join(tempFolder(), 'large.bin');
writeFileSync(large, Buffer.alloc(100 * 1024 * 1024, 1));
const { session, evaluate, stop } = await startBarePage();
const { result: input } = await session.send('Runtime.evaluate', {
  expression: `document.body.appendChild(Object.assign(document.createElement('input'), { type: 'file' }))`,
});
/**
 * The listener is asked for before the file is set, so that the change event finds it in place.
 */
const upload = await measure(() =>
  Promise.all([
    evaluate((type) => new Promise((resolve) => document.addEventListener(type, () => resolve(true))), 'change'),
    session.send('DOM.setFileInputFiles', { objectId: input.objectId, files: [large] }),
  ]),
);
figure('path of a chosen file of 100 MB, address mode', upload.ms, 'ms');
await stop();
