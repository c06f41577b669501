/*
 * Drives the chat store inside a page and checks how selecting, loading and streaming behave when
 * their answers overlap. Each test creates tasks, opens the view, and then either calls store
 * actions in the page or pushes events as the back end would. Holds stop a request or the scripted
 * provider at a chosen point, so the order of events is fixed by the test and not by timing. What
 * the store then contains is read back as a snapshot, or awaited where it arrives later.
 */
import { expect, test } from 'vitest';
import { chat, conversation, tools, type VisualizationState } from '#bridge';
import { hold } from '#tests/view';
import { useChatView } from './fixtures/chat-view';

const { view, open, select, send, state, shows, newTask, channels } = useChatView();

/** The next messages are read at once, and answered when the test says so. */
function delayMessages() {
  // The first hold tells the test that the messages have been read, the second keeps their answer
  // back. What is stored in between is therefore missing from the answer.
  const [read, late] = [hold(), hold()];
  const off = view.answer(conversation.getMessages, async (id) => {
    // The handler removes itself on its first call, so a later selection loads without delay while
    // this answer is still held.
    off();
    const messages = await view.call(conversation.getMessages, id);
    read.release();
    await late.wait;
    return messages;
  });
  return { read: read.wait, release: late.release };
}

test('a switch in mid-answer neither mixes nor loses text', async () => {
  // The two holds become part of the provider's script: it stops after a2 until the first is
  // released, and after a4 until the second is.
  const [a, b, away, back] = [await newTask(), await newTask(), hold(), hold()];
  view.provider.script(['a1', 'a2', away, 'a3', 'a4', back, 'a5']);
  await open(a);
  await send('Go');
  await shows({ streamingContent: 'a1a2' });
  // Waits for the list request that follows the send. If it came later, it would land among the
  // requests that are compared exactly below.
  await expect.poll(channels).toContain('conversation:list');

  view.requests.length = 0;
  await select(b);
  expect(channels()).toEqual([
    ...['turn:getState', 'conversation:getMessages', 'conversation:get'],
    ...['plan:get', 'plan:isModeActive', 'tools:getCallsForConversation'],
  ]);

  // Not awaited yet, because a4 comes only after the first hold is released. The extra 100 ms
  // after a4 leave time for a delayed store update to be counted.
  const lastChunk = view.inPage(
    ({ useChatStore }) =>
      new Promise<number>((resolve) => {
        let updates = 0;
        useChatStore.subscribe(() => updates++);
        window.api.chat.onChunk(({ content }) => content === 'a4' && setTimeout(() => resolve(updates), 100));
      }),
  );
  // A round trip to the page, so that the subscription above is in place before the provider goes
  // on.
  await state();
  away.release();
  expect(await lastChunk, 'updates caused by the other task').toBe(0);
  expect(await state()).toMatchObject({ streamingContent: '', isStreaming: false, texts: [] });

  // The snapshot is taken in the same step as the call, before any request can be answered. The
  // text can only come from what was gathered while the task was off screen.
  const atOnce = await view.inPage(({ chat }, id) => {
    void chat().selectConversation(id);
    return chat();
  }, a);
  expect(atOnce).toMatchObject({ streamingContent: 'a1a2a3a4', isStreaming: true, messagesLoading: true });
  back.release();
  await shows({ texts: ['Go', 'a1a2a3a4a5'], streamingContent: '', isStreaming: false, toasts: [] });
});

test('many chunks make one update a frame, which redraws only the streaming text', async () => {
  const id = await newTask();
  await open(id);
  const counts = await view.inPage(async ({ chat, useChatStore, renders }, conversationId) => {
    const [transcript, updates] = [renders.transcript, [] as string[]];
    useChatStore.subscribe((now) => updates.push(now.streamingContent));
    for (const content of 'abcde') chat().appendStreamChunk({ conversationId, content });
    // The second frame leaves room for a redraw that the update in the first one might cause.
    await new Promise((resolve) => requestAnimationFrame(() => requestAnimationFrame(resolve)));
    return { updates, transcriptRenders: renders.transcript - transcript };
  }, id);
  expect(counts).toEqual({ updates: ['abcde'], transcriptRenders: 0 });

  // A chunk in a later frame must extend the text shown so far, not replace it.
  await view.push(chat.onChunk, { conversationId: id, content: 'f' });
  await shows({ streamingContent: 'abcdef' });
});

test('a message that arrives during a load stays, and the answer to an earlier selection is dropped', async () => {
  const [a, b] = [await newTask(), await newTask()];
  await view.call(conversation.appendSystem, a, 'Stored');
  await open();
  let delayed = delayMessages();
  let selection = select(a);
  await delayed.read;
  // "Late" is stored after the delayed read, so the held answer contains only "Stored". The loaded
  // list must be merged with the message that came by event, or "Late" would vanish.
  await view.push(chat.onDone, { conversationId: a, message: await view.call(conversation.appendSystem, a, 'Late') });
  delayed.release();
  await selection;
  expect((await state()).texts).toEqual(['Stored', 'Late']);

  delayed = delayMessages();
  selection = select(b);
  await delayed.read;
  // Task a is selected and loaded while the answer for b is still held. When that answer comes, it
  // must not touch the messages of a.
  await select(a);
  delayed.release();
  await selection;
  expect(await state()).toMatchObject({ activeConversationId: a, texts: ['Stored', 'Late'] });

  await view.call(conversation.appendSystem, a, 'Unannounced');
  // Both tasks are reloaded, but only a is selected, so the reading of b must leave the screen
  // alone. No event told of "Unannounced", so only the reload can bring it.
  await view.inPage(({ chat }, ids) => Promise.all(ids.map(chat().reloadMessages)), [a, b]);
  expect((await state()).texts).toEqual(['Stored', 'Late', 'Unannounced']);
});

test('a loading task has its own model and no plan; its failed load can be repeated, also without frames', async () => {
  const [a, b] = [await newTask(), await newTask('local')];
  await open(a);
  // Frame callbacks never run from here on, so a load that waited for one would hang.
  await view.page.evaluate('window.requestAnimationFrame = () => 0');
  const held = view.holdNext(conversation.getMessages);
  const selection = select(b);
  await held.arrived;
  // The messages are still held here, so the model must have changed before they arrive.
  expect((await state()).activeModel).toBe('local');
  expect(await view.inPage(({ usePlanStore }) => usePlanStore.getState().conversationId)).toBeNull();
  held.refuse('');
  await selection;
  expect(await state()).toMatchObject({ messagesError: 'Could not load task messages', toolHistoryLoading: false });
  // Selecting the task that is already selected must load again after a failure, and clear the
  // error.
  await select(b);
  expect(await state()).toMatchObject({ messagesError: null, messagesLoading: false });
});

test('a picked model is stored for every task, and marked only after an exchange', async () => {
  const id = await newTask('other');
  view.provider.script('Hello');
  await open(id);
  const pick = () => view.inPage(({ chat }) => chat().setModel('scripted'));
  await pick();
  expect((await view.call(conversation.get, id)).model).toBe('scripted');
  await send('Hi');
  await shows({ texts: ['Hi', 'Hello'], isStreaming: false });
  // The same model as before, so the added line depends on the exchange in between and not on a
  // change of model. The first pick was stored but left no line, as the texts above show.
  await pick();
  expect((await state()).texts).toEqual(['Hi', 'Hello', '— Switched to Scripted —']);
});

test('new tasks and the new-task screen keep nothing of the task before', async () => {
  const id = await newTask('other');
  await open();
  // The old task's ledger request is still open when the new task is created. Its refusal arrives
  // afterwards and must not appear as an error of the new task.
  const held = view.holdNext(tools.getCallsForConversation);
  const selection = select(id);
  await held.arrived;
  await view.inPage(({ chat }) => chat().createConversation());
  held.refuse('Too late');
  await selection;
  const fresh = { activeModel: 'scripted', toolHistoryLoading: false, toolHistoryError: null };
  expect(await state()).toMatchObject(fresh);

  // The same refusal does show while its task is selected, which proves that the check above is
  // not met merely because errors are never stored.
  view.refuseNext(tools.getCallsForConversation, 'Locked');
  await select(id);
  expect(await state()).toMatchObject({ activeModel: 'other', toolHistoryError: 'Locked' });
  await view.inPage(({ chat }, id) => chat().deleteConversation(id), id);
  expect(await state()).toMatchObject({ ...fresh, activeConversationId: null });
});

test('a fork is listed and selected', async () => {
  const id = await newTask();
  const message = await view.call(conversation.appendSystem, id, 'Seed');
  await open(id);
  const fork = await view.inPage(({ chat }, id) => chat().forkFromMessage(id), message.id);
  expect(await state()).toMatchObject({ activeConversationId: fork, toasts: ['Fork created'] });
  expect((await state()).conversations[0]).toMatchObject({ id: fork, forkedFromMessageId: message.id });
});

test('a long ledger comes in pages, after the messages are usable', async () => {
  const id = await newTask();
  await view.call(conversation.appendSystem, id, 'Stored');
  await view.inBackEnd(({ db }, id) => {
    // Writes 1234 calls straight into the database. The start times rise with the number, so c1234
    // is the last card, and it alone is running.
    db.getDb().exec(`
      WITH RECURSIVE n(i) AS (SELECT 1 UNION ALL SELECT i + 1 FROM n WHERE i < 1234)
      INSERT INTO tool_calls (id, tool_id, name, conversation_id, args_json, status, started_at)
      SELECT 'c' || i, 't', 't', '${id}', '{}', iif(i = 1234, 'running', 'done'), 9e12 + i FROM n`);
  }, id);
  await open();
  const held = view.holdNext(tools.getCallsForConversation);
  const selection = select(id);
  await held.arrived;
  expect(await state()).toMatchObject({ texts: ['Stored'], messagesLoading: false, toolHistoryLoading: true });
  held.release();
  await selection;
  // Pages of 500: two full ones and a last one of 234, which ends the reading.
  expect(view.sent(tools.getCallsForConversation).map(([, , offset]) => offset)).toEqual([0, 500, 1000]);
  expect((await state()).toolCalls).toHaveLength(1234);

  // The ledger still calls the last one running.
  const end = { callId: 'c1234', status: 'success', result: 'Whole', duration: 1 } as const;
  await view.push(chat.onToolCallResult, { conversationId: id, ...end });
  // The refresh reads c1234 as running once more. The result that came by event must survive it,
  // or a finished call would appear to run again.
  await view.inPage(({ chat }) => chat().refreshToolHistory());
  expect((await state()).toolCalls.at(-1)).toMatchObject(end);
});

test('a long task shows its newest messages first, and ends with all of them in order', async () => {
  const [id, other] = [await newTask(), await newTask()];
  await view.inBackEnd(({ db }, id) => {
    // The division is between integers, so neighbours share a time: m7 to m13 all get 1. Time
    // alone cannot put them in order.
    db.getDb().exec(`
      WITH RECURSIVE n(i) AS (SELECT 1 UNION ALL SELECT i + 1 FROM n WHERE i < 1234)
      INSERT INTO messages (id, conversation_id, role, content, created_at)
      SELECT 'm' || i, '${id}', 'user', 'm' || i, i / 7 FROM n`);
  }, id);
  const all = Array.from({ length: 1234 }, (_, index) => `m${index + 1}`);
  await open();

  // Selects the long task afresh, lets its newest 500 messages through and holds every request for
  // older ones. The given act runs in that gap, and the texts are returned once the whole
  // selection has ended.
  async function whileOlderLoad(act: () => Promise<unknown>): Promise<string[]> {
    await select(other);
    const older = hold();
    const off = view.answer(conversation.getMessages, async (id, page) => {
      if (page?.before) await older.wait;
      return view.call(conversation.getMessages, id, page);
    });
    const selection = select(id);
    await shows({ texts: all.slice(-500), messagesLoading: false });
    await act();
    older.release();
    await selection;
    off();
    return (await state()).texts;
  }

  const message = { id: 'late', conversationId: id, role: 'system', content: 'Late', timestamp: 1 } as const;
  // The pushed message has a very early time but stays last, since older pages go in front of what
  // is shown. It was never stored, so the next run starts without it.
  expect(await whileOlderLoad(() => view.push(chat.onDone, { conversationId: id, message }))).toEqual([...all, 'Late']);
  expect(await whileOlderLoad(() => view.inPage(({ chat }, id) => chat().reloadMessages(id), id))).toEqual(all);
  expect(await whileOlderLoad(() => select(other))).toEqual([]);
});

test("documents, visualizations and vitals are the selected task's alone, and only the vitals end with the round", async () => {
  const [id, other] = [await newTask(), await newTask()];
  await open(id);
  for (const conversationId of [id, other]) {
    const document = { id: conversationId, name: 'a.md', mimeType: 'text/markdown', content: '', sizeBytes: 0 };
    await view.push(chat.onDocumentCreated, { conversationId, document: { ...document, createdAt: 1 } });
    // The second event for call 1 must replace its entry in place: ready stays ahead of loading,
    // and no third entry appears.
    for (const [call, status] of [
      ['1', 'loading'],
      ['2', 'loading'],
      ['1', 'ready'],
    ]) {
      const visualization = { callId: conversationId + call, status } as VisualizationState;
      await view.push(chat.onVisualizationState, { conversationId, visualization });
    }
    const vitals = { lastChunkAt: 1, msSinceLastChunk: 1, tokenEstimate: 1, attemptElapsedMs: 1 };
    // The other task's vitals are pushed last, so a count of 2 would mean that they had
    // overwritten the selected task's.
    await view.push(chat.onStreamingVitals, { conversationId, ...vitals, chunkCount: conversationId === id ? 1 : 2 });
  }
  expect(await state()).toMatchObject({
    streamingDocuments: [{ id }],
    streamingVisualizations: [{ status: 'ready' }, { status: 'loading' }],
    streamingVitals: { chunkCount: 1 },
  });

  const message = { id: 'round', conversationId: id, role: 'assistant', content: '', timestamp: 1 } as const;
  await view.push(chat.onRoundComplete, { conversationId: id, turnId: 't', message });
  expect(await state()).toMatchObject({ streamingDocuments: [{ id }], streamingVitals: null });
});

test('a deleted task leaves the stored layout, whoever deleted it', async () => {
  const ids = [await newTask(), await newTask(), await newTask()] as const;
  await open();
  // Gives each task an entry under both layout keys, so that there is something to remove.
  await view.inPage(({ useUiStore }, ids) => {
    for (const id of ids) {
      useUiStore.getState().hydrateRightPanelForConv(id);
      useUiStore.getState().setActiveTool('files');
    }
  }, ids);
  const stored = () =>
    view.page.evaluate(() =>
      ['workspaces', 'rightPanelByConv'].map((key) => Object.keys(JSON.parse(localStorage[`oskavel.layout.${key}`]))),
    );
  await view.inPage(({ chat }, id) => chat().deleteConversation(id), ids[0]);
  expect(await stored()).toEqual([ids.slice(1), ids.slice(1)]);
  // Deleted behind the store's back. The entries go when the list is next loaded without this
  // task, while the third task keeps its own.
  await view.call(conversation.delete, ids[1]);
  await view.inPage(({ chat }) => chat().loadConversations());
  expect(await stored()).toEqual([[ids[2]], [ids[2]]]);
});
