/*
 * Drives the dock in a page as a user would: opens a task, types into a running shell and reads
 * the rows that the widget draws. Most checks compare those rows with the calls sent over the
 * bridge, which tells a redrawn screen from a shell that was started or written to again. Calls
 * can be held or refused to reach states that otherwise pass too quickly. Polling covers the time
 * that shells need.
 */
import { expect, test } from 'vitest';
import { terminal, turn } from '#bridge';
import { isAlive } from '#tests/commands';
import { useFrameView } from '../app/fixtures/frame-view';

const { view, button, dialog, newTask, open, startTurn, askApproval, rest } = useFrameView();
const PATIENT = { timeout: 15_000 };

const dock = () => view.page.getByRole('region', { name: 'Terminal dock' });
const status = (text: string) => dock().getByRole('status').getByText(text).waitFor();
const toggle = () => view.page.keyboard.press('Control+j');
const lines = async () => (await dock().locator('.xterm-rows > div').allTextContents()).map((line) => line.trim());
/**
 * Compares whole rows, so the typed command "echo hi" behind its prompt does not count as the
 * output "hi".
 */
const count = async (text: string) => (await lines()).filter((line) => line === text).length;

/** Answers the id of the session. */
async function openTerminal(): Promise<string> {
  const task = await newTask();
  await open(task);
  await toggle();
  await status('Running');
  await promptShows();
  // The kind is part of the id even where it starts another shell than its name says.
  return `oskavel-task:${task}:powershell`;
}

/**
 * Empty rows vanish in the join, so the last character on the screen must be that of a prompt.
 */
const promptShows = () => expect.poll(async () => (await lines()).join(''), PATIENT).toMatch(/[$#%>]$/);
const run = (command: string) => view.page.keyboard.type(`${command}\n`);
/**
 * Exactly one row: none means not yet, and two would mean that output was replayed twice.
 */
const printed = (text: string) => expect.poll(() => count(text), PATIENT).toBe(1);

test('output shows once, and hiding the dock neither runs a half-typed command nor answers a question again', async () => {
  await openTerminal();
  // The second command asks the terminal what it is, and reads the answer.
  await run("echo hi; printf '\\033[c'; read -s -d c; echo asked");
  // Comes after "read" has met the "c" that ends the terminal's answer, so the question is settled
  // before the dock is hidden.
  await printed('asked');
  await view.page.keyboard.type('echo x');
  await toggle();
  await dock().waitFor({ state: 'detached' });

  // Forgets the calls so far, so that those checked below stem from opening the dock again.
  view.requests.length = 0;
  await toggle();
  await printed('hi');
  expect([await count('x'), view.sent(terminal.write), view.sent(terminal.spawn)]).toEqual([0, [], []]);
  // Completes the waiting "echo x" to "echo xy". The output "xy" proves that the half-typed
  // command survived.
  await run('y');
  await printed('xy');
});

test('a dock that is toggled while its shell starts gets one shell, and loses no key', async () => {
  await open(await newTask());
  const spawn = view.holdNext(terminal.spawn);
  await toggle();
  await spawn.arrived;
  // An even number of toggles, so the dock ends up open as it began.
  for (let time = 0; time < 4; time++) await toggle();
  await status('Starting');
  expect(await button('Terminate shell').isDisabled()).toBe(true);
  // Typed while the start is still held. The keys must be kept until there is a shell to take
  // them.
  await run('echo $((6 * 7))');
  spawn.release();
  // The typed command holds no 42, so a row that ends with it is output. Two such rows would mean
  // the keys were sent twice.
  await expect.poll(async () => (await lines()).filter((line) => line.endsWith('42')), PATIENT).toHaveLength(1);
  expect(view.sent(terminal.spawn)).toHaveLength(1);
});

test('the shell has the size of the dock, and a bare line feed keeps the column', async () => {
  await openTerminal();
  async function shellSize(): Promise<number[]> {
    // The size last sent over the bridge, which "stty" must then confirm from inside the shell.
    const { rows, cols } = view.sent(terminal.resize).at(-1)![0];
    await run('stty size');
    await printed(`${rows} ${cols}`);
    expect(await lines()).toHaveLength(rows);
    return [rows, cols];
  }
  const [rows] = await shellSize();

  const handle = view.page.getByRole('separator', { name: 'Terminal height' });
  for (let step = 0; step < 3; step++) await handle.press('ArrowUp');
  await expect.poll(async () => (await lines()).length).toBeGreaterThan(rows! + 2);
  await view.page.waitForTimeout(100);
  // The handle has the focus after the key presses. The click gives it back to the terminal for
  // typing.
  await dock().locator('.xterm').click();
  await shellSize();

  // Without "onlcr" the line feed moves down and not back, so "cd" starts under the column after
  // "ab".
  await run("stty -onlcr; printf 'ab\\ncd\\r\\n'; stty onlcr");
  // Reads the rows untrimmed, as the two leading spaces are what is tested.
  await expect
    .poll(() => dock().locator('.xterm-rows > div').allTextContents())
    .toContainEqual(expect.stringMatching(/^\s\scd/));
});

test('"Restart" in a flood of output shows the new shell, and ends the jobs of the old one', async () => {
  const id = await openTerminal();
  // Port 0 lets the system pick a free one. The job runs in the background and prints its process
  // id.
  await run(`node -e "net.createServer().listen(0, () => console.log('server', process.pid))" &`);
  // Gives NaN until the number is printed, which is not above 0, so the poll goes on. The echoed
  // command has no digits after "server".
  const serverPid = async () => Number(/server (\d+)/.exec((await lines()).join('\n'))?.[1]);
  await expect.poll(serverPid, PATIENT).toBeGreaterThan(0);
  const server = await serverPid();
  expect(isAlive(server)).toBe(true);
  await run('yes');
  await expect.poll(() => count('y'), PATIENT).toBeGreaterThan(3);

  // The old shell's last output and its exit reach the new widget before the new shell exists.
  const [kill, spawn] = [view.holdNext(terminal.kill), view.holdNext(terminal.spawn)];
  await button('Restart').click();
  await kill.arrived;
  // The kill goes through while the start stays held, which leaves time for the old shell's exit
  // to show.
  kill.release();
  await expect
    .poll(async () => (await view.call(terminal.snapshot, { id }))?.buffer.slice(-40), PATIENT)
    .toContain('[shell exited');
  spawn.release();
  await status('Running');
  await promptShows();
  // None of the old flood may be left in the new widget.
  expect(await count('y')).toBe(0);
  await expect.poll(() => isAlive(server), PATIENT).toBe(false);
  await run('echo anew');
  await printed('anew');
}, 60_000);

test('says when the shell has ended, or cannot be started', async () => {
  await openTerminal();
  await button('Terminate shell').click();
  await status('Exited');
  // The click on the button took the focus out of the terminal.
  await dock().locator('.xterm').click();
  await run('');
  await dock().getByText('The shell is not running. Restart it to continue.').waitFor();

  view.refuseNext(terminal.spawn, 'no window');
  // Another kind means another session, so this asks for a new start and meets the refusal.
  await dock().getByLabel('Terminal shell').selectOption({ label: 'Shell 2' });
  await status('Unavailable');
  expect(await dock().getByRole('alert').textContent()).toBe('Error: no window');
  await button('Restart').click();
  await status('Running');
  expect(await dock().getByRole('alert').count()).toBe(0);
});

test('Escape goes to the shell or to a dialog above it, and never stops the turn', async () => {
  await openTerminal();
  // The stalled answer keeps the turn running, so a stray Escape would have something to stop.
  view.provider.script(['Working', { stall: true }]);
  await startTurn(await view.inPage(({ useChatStore }) => useChatStore.getState().activeConversationId!));
  await askApproval('call');
  await rest();
  await view.page.keyboard.press('Escape');
  await dialog('Allow this action?').waitFor({ state: 'detached' });
  await view.page.keyboard.press('Escape');
  // Two presses but one write: the first closed the dialog and never reached the shell.
  await expect.poll(() => view.sent(terminal.write).map(([{ data }]) => data)).toEqual(['\x1b']);
  expect(view.sent(turn.interrupt)).toEqual([]);
});

test('copies the selection and pastes it as input', async () => {
  await view.page.context().grantPermissions(['clipboard-read', 'clipboard-write']);
  await openTerminal();
  await run('echo copied');
  await printed('copied');
  const line = (await dock()
    .locator('.xterm-rows > div')
    .filter({ hasText: /^copied/ })
    .boundingBox())!;
  // A double click selects the word under the pointer, which lies a little inside the row.
  await view.page.mouse.dblclick(line.x + 10, line.y + 8);
  await button('Copy').click();
  await button('Paste').click();
  await expect.poll(() => view.sent(terminal.write).at(-1)?.[0].data).toContain('copied');

  await view.page.evaluate(() => navigator.clipboard.writeText('one\ntwo'));
  await dock().locator('textarea').focus();
  await button('Edit').click();
  await view.page.getByRole('menuitem', { name: 'Paste' }).click();
  // The line feed arrives as a carriage return, as in any paste into the widget.
  await expect.poll(() => view.sent(terminal.write).at(-1)?.[0].data).toContain('one\rtwo');
});
