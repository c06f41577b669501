/*
 * Runs the follow-up cards in a real page with a scripted provider, through moves, edits, a crash
 * and late delivery. Most of the timing is steered by hand: a held script keeps a turn running,
 * and held requests stop the app at the moment under test. The checks compare the cards on screen,
 * the messages stored for the task and the requests sent.
 */
import { expect, test } from 'vitest';
import { conversation, turn } from '#bridge';
import { hold } from '#tests/view';
import { useComposerView } from '../input/fixtures/composer-view';

const { view, open, newTask, select, ready, type, press, holds, button, shown } = useComposerView();

const cards = () => view.page.getByRole('article', { name: 'Queued follow-up' });
/**
 * Finds a card by its exact text, then a button by part of its name: "follow-up up" matches "Move
 * queued follow-up up". A card being edited shows its text in a field, so it cannot be found this
 * way.
 */
const buttonOf = (text: string, name: string) =>
  cards()
    .filter({ has: view.page.getByText(text, { exact: true }) })
    .getByRole('button', { name });
const editor = () => view.page.getByRole('textbox', { name: 'Edit follow-up text' });
/**
 * Relies on a queued card having one paragraph, its text. Polling gives the list time to be read
 * again.
 */
const inOrder = (...texts: string[]) => expect.poll(() => cards().locator('p').allTextContents()).toEqual(texts);
const toasts = () => view.inPage(({ useToastStore }) => useToastStore.getState().history.map(({ message }) => message));
const userTexts = async (id: string) =>
  (await view.call(conversation.getMessages, id)).filter(({ role }) => role === 'user').map(({ content }) => content);

/** A task whose turn runs until `finish`, with these texts in its queue. */
async function runningTask(...queued: string[]) {
  const [id, pause] = [await newTask(), hold()];
  view.provider.script(['Working', pause, ' on it']);
  await open(id);
  await type('Go\n');
  await shown('Working');
  // One at a time, so that the queue has the order of the arguments.
  for (const text of queued) {
    await view.inPage(({ useChatStore }, text) => useChatStore.getState().submitFollowUp(text, 'queue'), text);
  }
  return { id, finish: pause.release };
}

test('a follow-up is moved, sent now, and after a crash queued again once', async () => {
  const { id } = await runningTask('A', 'B', 'C');
  await buttonOf('C', 'follow-up up').click();
  await inOrder('A', 'C', 'B');
  // Waits until the pressed arrow has the focus and is no longer marked as disabled, which means
  // the first move is over. Enter then moves C again without a click.
  await buttonOf('C', 'follow-up up').and(view.page.locator(':focus:not([aria-disabled])')).waitFor();
  await press('Enter');
  await inOrder('C', 'A', 'B');
  await buttonOf('C', 'Send now').click();
  expect(await view.page.getByLabel('Steering follow-up pending delivery').textContent()).toBe('C↪ Send now');

  await view.restart('kill');
  await ready();
  await select(id);
  await shown('application restart: in-flight delivery was not confirmed');
  // Holding the request keeps the button pending while the second click of the double click lands.
  const queuing = view.holdNext(turn.queue);
  await button('Queue draft').dblclick();
  queuing.release();
  // C was first before it was sent; queued again, it goes to the end.
  await inOrder('A', 'B', 'C');
  expect(view.sent(turn.queue).filter(([{ clientUserMessageId: key }]) => key?.startsWith('recovery:'))).toHaveLength(
    1,
  );
  // After the restart no turn is running that could take C in.
  expect(await buttonOf('C', 'Send now').isDisabled()).toBe(true);
});

test('a second move waits until the list has been read again', async () => {
  await runningTask('A', 'B', 'C');
  const reading = view.holdNext(turn.getState);
  await buttonOf('A', 'follow-up down').click();
  await reading.arrived;
  // Playwright waits for a button marked as disabled to become enabled, which cannot happen while
  // the read is held. Forcing the click skips that wait and puts the guard to the test.
  await buttonOf('C', 'follow-up up').click({ force: true });
  reading.release();
  await inOrder('B', 'A', 'C');
  expect(view.sent(turn.reorderFollowups)).toHaveLength(1);
});

test('an edit outlasts Escape, a visit elsewhere and a refusal, and what is saved is sent', async () => {
  const { id, finish } = await runningTask('Old', 'Unwanted');
  await buttonOf('Unwanted', 'Edit').click();
  await type(' too');
  // The card is picked by its place, because its text is now in the editor. Its changed text must
  // not reach the input, which the last line of the test checks.
  await cards().last().getByRole('button', { name: 'Delete' }).click();
  await inOrder('Old');

  await buttonOf('Old', 'Edit').click();
  // A blank edit without attachments is refused and the editor stays open for the next text.
  await editor().fill(' ');
  await button('Save').click();
  // The trailing space is there to be trimmed: the card and the sent message both read "New".
  await editor().fill('New ');
  await press('Escape');
  await select(await newTask());
  await select(id);
  view.refuseNext(turn.updateFollowup, 'Locked');
  await button('Save').click();
  await shown('Locked');
  await button('Save').click();
  await inOrder('New');
  finish();
  await expect.poll(() => userTexts(id)).toEqual(['Go', 'New']);
  // The history has the newest toast first, so the refusal of the blank text, which came earlier,
  // is last.
  expect(await toasts()).toEqual(['Locked', 'A follow-up needs text or an attachment.']);
  // Escape in the editor must not stop the running turn.
  expect(view.sent(turn.interrupt)).toEqual([]);
  await holds('');
});

// The turn ends while the edit is open, so the queue sends "Old" as stored. The edited text then
// joins the task's draft after a blank line, whether that task is on screen or not.
test.each(['open', 'left'])('an edit that comes too late goes behind the draft of its task, %s', async (task) => {
  const { id, finish } = await runningTask('Old');
  await type('Draft');
  await buttonOf('Old', 'Edit').click();
  await type(' and new');
  if (task === 'left') await select(await newTask());
  finish();
  await shown('The follow-up was already sent. Your edit is in the input.');
  await select(id);
  await holds('Draft\n\nOld and new');
  await expect.poll(() => userTexts(id)).toEqual(['Go', 'Old']);
});

test('a steer waits in a card until the running turn takes it in', async () => {
  const { id, finish } = await runningTask();
  await type('Use tabs\n');
  const card = view.page.getByLabel('Steering follow-up pending delivery');
  // Typed during a running turn, the text becomes a steer and not a queued follow-up, which the
  // card's ending shows.
  expect(await card.textContent()).toBe('Use tabs↪ Steer');
  await holds('');
  finish();
  await card.waitFor({ state: 'detached' });
  await button(/^Tool activity/).click();
  await shown('Steering delivered');
  expect(await userTexts(id)).toEqual(['Go', 'Use tabs']);
});
