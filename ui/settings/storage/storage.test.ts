/*
 * Drives the settings pages through a real page and back end: the filter page, backup and restore,
 * encryption, and a database that fails to open. Data is seeded directly in the back end, and
 * single bridge calls are refused, held or answered by the test so that states in between can be
 * observed. The steps of a test build on one another, so their order matters.
 */
import { copyFileSync, existsSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { persistence, settings, snip, windowControls } from '#bridge';
import { FRAME } from '#tests/program';
import { useSettingsView } from '../fixtures/settings-view';

const { view, open, show, panel, button, field, stored, toasts, answer, expectNamedControls } = useSettingsView();

/**
 * Waits for the text and fails if it does not appear. Exact matching keeps "encrypted" from being
 * met by a longer sentence; it has no effect on a regular expression.
 */
const shows = (text: string | RegExp) => panel().getByText(text, { exact: true }).waitFor();

test('the filter page shows savings, takes back a refused switch, and clears on the second click', async () => {
  // Of 2000 tokens 750 remain, so 1250 are saved, shown as 1.3k, and 1250 / 2000 = 62.5 % is shown
  // as 63%. The unfiltered command is ten days old: outside the 7-day window, inside the 30-day
  // one.
  await view.inBackEnd(({ db }) => {
    db.getDb().exec(`
      INSERT INTO snip_events (ts, command, filter_name, bytes_before, bytes_after, tokens_before, tokens_after, duration_ms)
      VALUES (${Date.now()}, 'git log', 'git-log', 0, 0, 2000, 750, 1);
      INSERT INTO snip_command_log (ts, command, command_head, tokens)
      VALUES (${Date.now() - 10 * 86_400_000}, 'frob --all', 'frob', 900)`);
  });
  await open('snip');
  await shows('1.3k saved');
  await shows('63%');
  await shows(/^No unfiltered commands in the last 7d/);
  await button('30d').click();
  await button('Write a filter, frob').waitFor();
  await button('Show').click();
  await expectNamedControls();

  // The refusal must yield one toast and put the switch back, which the last line checks on the
  // page and in the store.
  view.refuseNext(settings.set, 'The disk is full');
  await field('Enabled').click();
  await expect.poll(toasts).toHaveLength(1);
  await button('Reset history').click();
  // The first click only arms the button, so nothing may have been sent yet.
  expect(view.sent(snip.clearHistory)).toEqual([]);
  await button('Click again to confirm clear').click();
  await shows('No recent activity.');
  // This window listed `frob` before, so its being empty shows that the command log was cleared
  // too.
  await shows(/^No unfiltered commands in the last 30d/);
  expect([await field('Enabled').isChecked(), await stored('snipEnabled')]).toEqual([true, true]);
});

test('a restore says that it has worked, then the window forgets the tasks made since the backup', async () => {
  await open('persistence');
  await button('Create backup now').click();
  await shows('Create backup complete.');
  // The daily backup may replace today's file at any moment.
  const { backupDir, latestBackup } = await view.call(persistence.getStatus);
  copyFileSync(latestBackup!.path, join(backupDir, 'oskavel-2020-01-01.db'));
  // Made after the backup was copied, so a restored database cannot contain it.
  await view.inBackEnd(({ conversations }) => {
    const { id } = conversations.createConversation('any');
    conversations.updateConversationTitle(id, 'Made later');
  });
  await open();
  const task = view.page.getByText('Made later').first();
  // The task must be seen once, or its absence at the end would prove nothing.
  await task.waitFor();

  await show('persistence');
  // Holding the reload keeps the window in place long enough to read the success message.
  const reload = view.holdNext(windowControls.reload);
  await panel()
    .getByRole('button', { name: /^Restore from backup/ })
    .click();
  await expectNamedControls();
  await button('Restore, oskavel-2020-01-01.db').click();
  await shows('Restore oskavel-2020-01-01.db complete.');
  await reload.arrived;
  // Listening starts before the release, so the load event cannot slip by.
  const reloaded = view.page.waitForEvent('load');
  reload.release();
  await reloaded;
  await view.page.locator(FRAME).waitFor();
  // `count()` does not wait, so the empty list has to be there before the task is counted.
  await view.page.getByText('No conversations yet.').first().waitFor();
  expect(await task.count()).toBe(0);
});

test('a change of encryption says what it leaves behind, and keeps no passphrase on the page', async () => {
  await open('persistence');
  await field('New passphrase (min 8 chars)').fill('eight ch');
  // Long enough but different in its last letter, so only the comparison can be what disables the
  // button.
  await field('Confirm passphrase').fill('eight cH');
  expect(await button('Encrypt database').isDisabled()).toBe(true);
  await field('Confirm passphrase').fill('eight ch');
  // Held so that the busy text and the locked buttons can be checked while the change is under
  // way.
  const held = view.holdNext(persistence.enableEncryption);
  await button('Encrypt database').click();
  await answer('Encryption is unavailable');
  await shows('Encrypting…');
  // A button with another label is locked as well, because the page's actions share one state.
  expect(await button('Create backup now').isDisabled()).toBe(true);
  held.release();
  await shows('encrypted');
  // The notice names the plain copy; its path is read off the page and must exist on disk.
  expect(
    existsSync(
      await panel()
        .getByText(/\.preencrypt-/)
        .innerText(),
    ),
  ).toBe(true);

  // A wrong passphrase must raise an alert and leave the form usable, as the next lines fill it
  // again.
  await field('Current passphrase').fill('wrong');
  await button('Decrypt database').click();
  await panel().getByRole('alert').waitFor();
  await field('Current passphrase').fill('eight ch');
  await button('Decrypt database').click();
  await shows('Backups made under the earlier passphrase can no longer be restored.');
  // The form for encrypting is mounted afresh after decryption, so the passphrase typed at the
  // start must be gone.
  expect(await field('New passphrase (min 8 chars)').inputValue()).toBe('');
});

test('a database that cannot be opened says why', async () => {
  // A real status is the base of the answer, so `openError` is the only field that differs.
  const status = await view.call(persistence.getStatus);
  view.answer(persistence.getStatus, () => ({ ...status, openError: 'file is not a database' }));
  await open('persistence');
  await shows('The database cannot be opened: file is not a database');
});
