/*
 * Tests the task list from the page down to the database. Tasks are seeded with SQL before the
 * frame opens, so that the first load already finds them. The tests then act with mouse and
 * keyboard, and check what is drawn, what the stores hold and which requests were sent. Projects,
 * conversations and the search index are emptied before each test, so none depends on another's
 * tasks.
 */
import { beforeEach, describe, expect, test } from 'vitest';
import { conversation, projects, sessions, tasks } from '#bridge';
import { hold } from '#tests/view';
import { useFrameView } from '../app/fixtures/frame-view';

const { view, open, startTurn, button, dialog, toasts } = useFrameView();

/**
 * Must match exactly, or "Task 1" would also find "Task 10" and "Task 1 (fork)".
 */
const row = (title: string) => view.page.getByRole('listitem').getByTitle(title, { exact: true });
/**
 * The titles in the order on screen. Only direct children of a list item count, which leaves out
 * buttons deeper in the row, and the label's ending fits each of the tabs.
 */
const titles = () =>
  view.page
    .locator('ul[aria-label$=" tasks"] li > button')
    .evaluateAll((all) => all.map((one) => one.getAttribute('title')));
/**
 * One offset for each list request in the log, so the result shows both how many were sent and for
 * which pages.
 */
const offsets = () => view.sent(sessions.list).map(([options]) => options?.offset);
const activeId = () => view.inPage(({ useChatStore }) => useChatStore.getState().activeConversationId);
const text = (shown: string) => view.page.getByText(shown, { exact: true });

async function choose(title: string, action: string): Promise<void> {
  await row(title).click({ button: 'right' });
  await view.page.getByRole('menuitem', { name: action, exact: true }).click();
}

/** Each task's id is its title, and the first is the newest. */
function seed(list: { id: string; projectId?: string; pinned?: boolean }[]): Promise<void> {
  return view.inBackEnd(
    ({ db }, list) =>
      db.transaction((sql) => {
        const add = sql.prepare(
          `INSERT INTO conversations (id, title, model, created_at, updated_at, project_id, pinned_at)
           VALUES (@id, @id, 'm', 1, @time, @projectId, @pinnedAt)`,
        );
        list.forEach(({ id, projectId = null, pinned }, place) => {
          // Each task is a minute older than the one before: Task 1 has 1e12, Task 2 has 1e12 -
          // 60000. Pinned tasks are pinned at that same time.
          const time = 1e12 - place * 60_000;
          add.run({ id, time, projectId, pinnedAt: pinned ? time : null });
        });
      }),
    list,
  );
}

const numbered = (count: number) => Array.from({ length: count }, (_, place) => ({ id: `Task ${place + 1}` }));

/**
 * The wheel acts on what is under the pointer, so a row is hovered first. Each poll turns the
 * wheel again, because the next page loads only near the end of the list and makes it longer.
 */
async function scrollTo(title: string): Promise<void> {
  await view.page.getByRole('list', { name: 'recent tasks' }).getByRole('listitem').first().hover();
  await expect.poll(() => view.page.mouse.wheel(0, 3000).then(() => row(title).count())).toBe(1);
}

// Runs before a test and not after it, so what a failed test leaves behind does no harm to the
// next.
beforeEach(async () => {
  for (const { id } of await view.call(projects.list)) await view.call(projects.delete, id);
  await view.inBackEnd(({ db }) => void db.getDb().exec('DELETE FROM conversations; DELETE FROM sessions_fts'));
});

describe('the list', () => {
  // Fifty rows overflow the low window but not the high one, which must ask for its second page
  // without any scroll event.
  test.each([800, 3840])('loads page after page in a window %i pixels high', async (height) => {
    await seed(numbered(120));
    await view.resize({ width: 1280, height });
    await open();
    // The last row of the last page expected so far. Once it is drawn, the offsets can be
    // compared.
    await row(height > 800 ? 'Task 100' : 'Task 50').waitFor();
    expect(offsets()).toEqual(height > 800 ? [0, 50] : [0]);
    await scrollTo('Task 120');
    await text('End').waitFor();
    // 120 tasks in pages of 50 take three requests, and no page is asked for twice.
    expect(offsets()).toEqual([0, 50, 100]);
  });

  test('keeps a half-typed title and its place when a turn ends, even if whole projects move', async () => {
    const { id: projectId } = await view.call(projects.create, { name: 'Ledger' });
    // Tasks 101 to 120 belong to the project. A turn in Task 110 makes it the newest, which lifts
    // its whole group above the row being renamed.
    await seed(numbered(120).map((task, place) => (place >= 100 ? { ...task, projectId } : task)));
    await open();
    await scrollTo('Task 120');
    await row('Task 90').evaluate((element) => element.scrollIntoView({ block: 'center' }));
    await choose('Task 90', 'Rename');
    await view.page.keyboard.type(' ren');
    const field = view.page.getByLabel('Rename task');
    // Measured before the list changes, to be compared with the place afterwards.
    const place = await field.boundingBox();

    // Empties the log, so that the first list request found below is the reload after the turn.
    view.requests.length = 0;
    view.provider.script('Done.');
    await startTurn('Task 110');
    await expect.poll(async () => (await titles())[0]).toBe('Task 110');
    await view.page.keyboard.type('amed');
    expect([await field.inputValue(), await field.boundingBox()]).toEqual(['Task 90 renamed', place]);
    // The three pages loaded so far are fetched again in one request of 3 × 50 rows, so the row
    // being renamed does not drop out of the list.
    expect(view.sent(sessions.list)[0]).toMatchObject([{ offset: 0, limit: 150 }]);

    // The first save is refused. The form must stay open with the typed name, so that a second
    // Enter can save it.
    view.refuseNext(conversation.updateTitle, 'The disk is full');
    await field.press('Enter');
    await expect.poll(toasts).toEqual(['Error: The disk is full']);
    await field.press('Enter');
    await field.waitFor({ state: 'detached' });
    expect((await view.call(conversation.get, 'Task 90')).title).toBe('Task 90 renamed');
  });

  test('follows a burst of changes with one reload now and one a second later', async () => {
    await seed(numbered(2));
    await open();
    await text('End').waitFor();
    // Five reloads in a row, each of which can set off a refresh of the task list.
    await view.inPage(async ({ useChatStore }) => {
      for (let change = 0; change < 5; change++) await useChatStore.getState().loadConversations();
    });
    // A fixed wait, as polling would stop at the third request and miss a fourth. The three
    // offsets are the first load, the reload at once and the late one.
    await view.page.waitForTimeout(2500);
    expect(offsets()).toEqual([0, 0, 0]);
  });

  test('of many tasks asks only for the changes, and notices a deletion by the count', async () => {
    await seed(numbered(600));
    await open();
    const reload = () =>
      view.inPage(async ({ useChatStore }) => {
        await useChatStore.getState().loadConversations();
        return useChatStore.getState().conversations;
      });
    // These two changes go to the back end directly, so the page learns of them only when it
    // reloads.
    await view.call(conversation.updateTitle, 'Task 300', 'Changed');
    await view.call(conversation.create, 'm');
    // What the store has pieced together must equal the full list from the back end, order
    // included.
    expect(await reload()).toEqual(await view.call(conversation.list));
    expect(view.sent(conversation.list)).toHaveLength(1);
    // A deleted task leaves no changed row to report, so this reload has to notice it in another
    // way than the one before.
    await view.call(conversation.delete, 'Task 7');
    expect(await reload()).toEqual(await view.call(conversation.list));
    await view.inBackEnd(({ db }) => void db.getDb().exec('DELETE FROM conversations'));
  });

  test('is not drawn again while an answer streams', async () => {
    await seed(numbered(3));
    const [first, last] = [hold(), hold()];
    // The answer stops after "a" until the drawings are noted, and again before its end, because
    // the end of a turn reloads the list and would draw rows again. The waits make the letters
    // arrive as separate chunks.
    view.provider.script(['a', first, ...'bcdef'.split('').flatMap((chunk) => [{ wait: 30 }, chunk]), last]);
    await open('Task 1');
    await startTurn('Task 1');
    await view.page.getByRole('img', { name: 'Running task' }).waitFor();
    const streamed = () => view.inPage(({ useChatStore }) => useChatStore.getState().streamingContent);
    await expect.poll(streamed).toBe('a');
    // Longer than the second after which a late reload may still come, so the start of the turn no
    // longer draws rows while they are compared.
    await view.page.waitForTimeout(1200);

    // React keeps the props of an element's last drawing on the element.
    const drawings = await view.page.evaluateHandle(() => {
      // The key has a random ending, so it is found by its beginning.
      const propsOf = (element: Element) =>
        Object.entries(element).find(([key]) => key.startsWith('__reactProps'))?.[1];
      const rows = [...document.querySelectorAll('ul[aria-label="recent tasks"] li > button')];
      const before = rows.map(propsOf);
      // A new drawing brings a new props object, so the same object means no drawing. Without the
      // check for undefined, a key that is not found would compare as equal and the test would
      // prove nothing.
      return () => rows.map((one, place) => before[place] !== undefined && propsOf(one) === before[place]);
    });
    first.release();
    await expect.poll(streamed).toBe('abcdef');
    expect(await drawings.evaluate((unchanged) => unchanged())).toEqual([true, true, true]);
    last.release();
  });
});

test('quick letters send one search, whose hits are plain text, and a failure can be retried', async () => {
  await seed(numbered(2));
  await view.inBackEnd(({ conversations }) =>
    conversations.saveMessage({ id: 'fox', conversationId: 'Task 2', role: 'user', content: 'a <b>fox</b> & more' }),
  );
  await open();
  await text('End').waitFor();
  // Leaves out the requests of the first load, so that only those caused by typing are counted.
  view.requests.length = 0;
  view.refuseNext(sessions.search, 'No index');
  await view.page.getByLabel('Search tasks', { exact: true }).focus();
  // Sent together, so that a slow machine makes no pause between them.
  await Promise.all([...'fox'].map((letter) => view.page.keyboard.insertText(letter)));
  await view.page.getByRole('alert').getByText('Error: Could not search task history').waitFor();
  // Three letters lead to one list request and one search for the whole word, not to a search for
  // each letter.
  expect([view.sent(sessions.list).length, view.sent(sessions.search)]).toEqual([1, [['fox', 50, { tab: 'recent' }]]]);

  await button('Retry task search').click();
  await text('1 match').waitFor();
  // Only the term is marked, and the list has shrunk to the task that holds the message.
  expect([await view.page.locator('mark').allTextContents(), await titles()]).toEqual([['fox'], ['Task 2']]);
  // The tags must be readable as text here. The click also shows that a hit opens its task.
  await text('a <b>fox</b> & more').click();
  await expect.poll(activeId).toBe('Task 2');

  // The second click must not create a second task.
  await button('New task').dblclick();
  await expect.poll(titles).toEqual(['New conversation', 'Task 2', 'Task 1']);
  expect(view.sent(conversation.create)).toHaveLength(1);
});

test('a row counts unseen results, and forks, archives and deletes its task', async () => {
  await seed(numbered(2));
  await open('Task 1');
  const item = view.page.getByRole('listitem').filter({ hasText: 'Task 2' });
  // Attached is enough: the buttons must exist, whether or not they are in sight. The name of the
  // row's main button begins with the title and the message count.
  for (const name of [/^Task 2 0 msg/, 'Pin', 'Task actions: Task 2']) {
    await item.getByRole('button', { name }).waitFor({ state: 'attached' });
  }
  // Only the last of these counts: Task 1 is the open task, and a running task has not ended.
  for (const [parentConvId, status] of [
    ['Task 1', 'done'],
    ['Task 2', 'running'],
    ['Task 2', 'error'],
  ] as const) {
    await view.push(tasks.onNotify, {
      runId: 'run',
      agentType: 'explore',
      label: '',
      startedAt: 1,
      background: false,
      parentRunId: null,
      parentConvId,
      status,
    });
  }
  const unread = () => view.inPage(({ useSessionsStore }) => useSessionsStore.getState().unreadAgentResults);
  expect(await unread()).toEqual({ 'Task 2': 1 });
  // Opening the task clears its count, and the entry is removed rather than set to 0.
  await row('Task 2').click();
  expect(await unread()).toEqual({});

  await choose('Task 1', 'Fork task');
  // A fork is opened as soon as it exists, so its row becomes the current one.
  await expect.poll(() => row('Task 1 (fork)').getAttribute('aria-current')).toBe('page');
  await choose('Task 2', 'Archive');
  await choose('Task 1', 'Delete');
  await dialog('Delete "Task 1"?').waitFor();
  // Dismissing the question must send no delete request.
  await view.page.keyboard.press('Escape');
  expect(view.sent(conversation.delete)).toEqual([]);
  await choose('Task 1', 'Delete');
  await button('OK').click();
  // Task 1 is deleted and Task 2 archived, so only the fork is left in this tab.
  await expect.poll(titles).toEqual(['Task 1 (fork)']);
  await button('Archived').click();
  await expect.poll(titles).toEqual(['Task 2']);
});

describe('pins', () => {
  // The stored order, which can hold ids that have no row in the list.
  const pinOrder = () => view.inPage(({ useSessionsStore }) => useSessionsStore.getState().pinOrder);

  // Leaves the mouse button down, so the caller decides when to drop, and returns the point where
  // the pointer entered the row.
  async function dragOnto(from: string, to: string): Promise<{ x: number; y: number }> {
    const target = (await row(to).boundingBox())!;
    const point = { x: target.x + 60, y: target.y + target.height / 2 };
    await row(from).hover();
    await view.page.mouse.down();
    await view.page.mouse.move(point.x, point.y);
    // The first move starts the drag, and a second one makes sure that the target gets its drag
    // events.
    await view.page.mouse.move(point.x + 1, point.y);
    return point;
  }

  test('keep their order beside hidden ones, and over a restart', async () => {
    await seed(['A', 'B', 'C'].map((id) => ({ id, pinned: true })));
    await open();
    // X stands for a pin that is not in the list. It must keep its second place while the visible
    // pins move around it.
    await view.inPage(({ useSessionsStore }) => useSessionsStore.getState().reorderPinned(['A', 'X', 'B']));
    await button('Pinned').click();
    // A is already at the top, so this must change nothing.
    await choose('A', 'Move pin up');
    await dragOnto('A', 'C');
    await view.page.mouse.up();
    // Dragging A to the place of C turns the visible A, B, C into B, C, A. With X still second,
    // the stored order is B, X, C, A.
    expect([await titles(), await pinOrder()]).toEqual([[...'BCA'], [...'BXCA']]);
    await view.restart();
    await button('Pinned').click();
    await expect.poll(titles).toEqual([...'BCA']);
    // B changes places with C, so the visible order is C, B, A, and X is again second in the
    // stored one.
    await choose('B', 'Move pin down');
    expect(await pinOrder()).toEqual([...'CXBA']);
  });

  // A stays in its project's group, so the pointer goes on resting on B after the move. If each
  // drag event moved the pin, A would next take B's new place 0, and the order would flip back and
  // forth.
  test('move once when one is held still over another project', async () => {
    const { id: projectId } = await view.call(projects.create, { name: 'Ledger' });
    await seed([
      { id: 'A', pinned: true, projectId },
      { id: 'B', pinned: true },
    ]);
    await open();
    await button('Pinned').click();
    const { x, y } = await dragOnto('A', 'B');
    // Small moves within the same row. The order is checked after each one, since an even number
    // of flips would look right at the end.
    for (const shift of [2, 3, 4]) {
      await view.page.mouse.move(x + shift, y);
      expect(await pinOrder()).toEqual(['B', 'A']);
    }
    await view.page.mouse.up();
  });
});

test('a visit during a step back is recorded', async () => {
  await seed(numbered(3));
  await open('Task 1');
  await row('Task 2').click();
  // Waits until Task 2 has asked for its messages, so that the hold below catches the request of
  // the step back and not this one.
  await expect.poll(() => view.sent(conversation.getMessages)).toHaveLength(2);
  const loading = view.holdNext(conversation.getMessages);
  await button('Back').click();
  // The step back to Task 1 is now under way but cannot finish, and Task 3 is opened in that gap.
  await loading.arrived;
  await row('Task 3').click();
  loading.release();
  // Going back from Task 2 and then visiting Task 3 replaces what lay ahead: Task 2 is gone and
  // Task 3 follows Task 1.
  expect(await view.inPage(({ useNavHistoryStore }) => useNavHistoryStore.getState().stack)).toEqual([
    'Task 1',
    'Task 3',
  ]);
  // Task 3 is the last in the stack, so there is nothing to go forward to.
  expect(await button('Forward in task history').isDisabled()).toBe(true);
});
