/*
 * Drives the chat page against scripted back-end answers and checks what becomes of a draft's
 * files and text. A test holds or refuses a single request to fix the order of events, acts on the
 * page meanwhile, and then compares the page's state with the requests that were sent. The first
 * half covers the indexing of large files, the second the storing and reloading of drafts.
 */
import { expect, test } from 'vitest';
import { conversation, type RagDocument, rag } from '#bridge';
import { file, useChatView } from './fixtures/chat-view';

const { view, open, select, send, field, attach, state, shows, newTask } = useChatView();

/**
 * The kind together with a source path is what makes addAttachments send the file to be indexed.
 */
const large = (name: string) => file(name, { kind: 'rag-pending', content: '', sourcePath: `/${name}` });
const remove = (index: number) => view.inPage(({ chat }, index) => chat().removeAttachment(index), index);
/**
 * The requests that undo indexing, in the order sent. They show whether a file was cancelled,
 * deleted or left alone.
 */
const undone = () =>
  view.requests.filter(({ channel }) => /^rag:.*(cancel|delete|remove)/.test(channel)).map(({ channel }) => channel);
/**
 * One entry for each stored draft, undefined where that write carried no files or no progress.
 */
const storedProgress = () => view.sent(conversation.setDraft).map(([, part]) => part.attachments?.[0]?.ragProgress);

/** Stands in for the knowledge library, in which a file's job and document bear its name. */
function library() {
  const documents = new Map<string, Partial<RagDocument>>();
  view.answer(rag.autoAttach, ({ displayName, filePath }) => {
    const id = String(displayName);
    documents.set(id, { id, displayName: id, sourcePath: String(filePath), status: 'loading' });
    return { jobId: id, collectionId: 'collection' };
  });
  view.answer(rag.document.list, () => [...documents.values()] as RagDocument[]);
  // Cancelling leaves the document in the list with a failed status, whereas deleting takes it
  // out.
  view.answer(rag.document.cancel, (id) => Boolean(Object.assign(documents.get(id)!, { status: 'error' })));
  view.answer(rag.document.delete, (id) => documents.delete(id));
  // Waits until a tile carries the job id before it reports progress. Progress is matched by that
  // id, so an earlier report would reach no file and be lost.
  return async function finish(id: string) {
    await expect
      .poll(async () => (await state()).pendingAttachments.some((held) => held.ingestJobId === id))
      .toBe(true);
    documents.get(id)!.status = 'ready';
    const progress = { jobId: id, documentId: id, phase: 'ready', progress: 1, chunkCount: 3 } as const;
    await view.inPage(({ chat }, progress) => chat()._updateRagAttachmentProgress(progress), progress);
  };
}

test('large files make one task, and removing one leaves the others attached', async () => {
  const finish = library();
  await open();
  await attach(large('a'), large('b'), large('c'));
  await finish('a');
  await finish('c');
  // The three files start on the new-task screen, and the whole batch waits for one task before
  // any of them is indexed.
  expect(view.sent(conversation.create)).toHaveLength(1);

  await remove(0);
  await expect.poll(undone).toEqual(['rag:document:delete']);
  await remove(0);
  // The second reading of the list shows that the removal of b is under way before c is removed,
  // which keeps the requests in a fixed order.
  await expect.poll(() => view.sent(rag.document.list)).toHaveLength(2);
  await remove(0);
  // The files a and c were ready and are deleted, while b was still loading and is cancelled. The
  // last request follows only when no file is left.
  await expect
    .poll(undone)
    .toEqual(['rag:document:delete', 'rag:document:cancel', 'rag:document:delete', 'rag:attachments:remove']);
});

test('a document that a prompt names stays, and a tile removed before its job is known is cancelled', async () => {
  const finish = library();
  view.provider.script('Read');
  await open(await newTask());
  await attach(large('a'));
  await finish('a');
  await send('See');
  await shows({ files: [], texts: ['See\n\n[Indexed corpus: a — 3 chunks available via retrieval]', 'Read'] });
  await attach(large('a'));
  await finish('a');
  // This removal must send nothing that undoes the indexing, since the message sent above names
  // the document. The closing check therefore finds the cancel of b alone.
  await remove(0);

  // With the answer held back, b is removed while its job id is still unknown. On release the id
  // arrives for a file no longer wanted, and only then can the job be cancelled.
  const held = view.holdNext(rag.autoAttach);
  await attach(large('b'));
  await remove(0);
  held.release();
  await expect.poll(() => view.sent(rag.document.list)).toHaveLength(2);
  await state();
  expect(undone()).toEqual(['rag:document:cancel']);
});

test('every step of the indexing is shown, and only a new phase is stored', async () => {
  const finish = library();
  await open(await newTask());
  await attach(large('a'));
  await expect.poll(async () => (await state()).pendingAttachments[0]?.ingestJobId).toBe('a');
  for (const progress of [0.2, 0.4, 0.6]) {
    const step = { jobId: 'a', documentId: 'a', phase: 'embedding', progress } as const;
    await view.inPage(({ chat }, step) => chat()._updateRagAttachmentProgress(step), step);
    await shows({ pendingAttachments: [{ ragProgress: progress }] });
    // The step at 0.2 changes the phase from queued to embedding and is stored. Those at 0.4 and
    // 0.6 keep the phase, so they are only shown.
    await expect.poll(storedProgress).toContain(0.2);
  }
  await finish('a');
  // The filter drops the initial 0 and the writes without progress. What remains is 0.2 for the
  // embedding phase and 1 for the ready phase.
  await expect.poll(() => storedProgress().filter(Boolean)).toEqual([0.2, 1]);
});

test('a file that cannot be indexed says why, and blocks the send', async () => {
  await open(await newTask());
  view.refuseNext(rag.autoAttach, 'Unreadable');
  await attach(large('a'));
  await shows({ pendingAttachments: [{ ragPhase: 'error' }] });
  await send('See');
  // One toast comes from the failed indexing and the other from the refused send, which leaves the
  // text in the draft.
  await shows({ toasts: ['Error: a: Unreadable', 'a: Unreadable'], draft: 'See', texts: [] });
});

test('the field keeps its caret and takes composed text, and the draft with its image survives a restart', async () => {
  const [id, other] = [await newTask(), await newTask()];
  const image = file('a.png', { kind: 'image', content: 'data:image/png;base64,AAAA' });
  await open(id);
  // The caret stands between a and d when bc is typed. If it jumped to the end after each change,
  // the result would be abdc and not abcd.
  await field().pressSequentially('ad');
  await field().press('ArrowLeft');
  await view.page.keyboard.type('bc');
  await (await view.compose('にほん')).confirm('日本');
  await attach(image);
  await select(other);
  expect(await state()).toMatchObject({ draft: '', files: [] });
  await expect.poll(() => view.call(conversation.getDraft, id)).toEqual({ text: 'abc日本d', attachments: [image] });

  await view.restart();
  await select(id);
  await view.inPage(({ useComposerStore }, id) => useComposerStore.getState().append(id, 'Seed'), id);
  expect(await state()).toMatchObject({ draft: 'abc日本d\n\nSeed', pendingAttachments: [image] });
});

test('a draft outlives a late read, a refused write and a refused move', async () => {
  const id = await newTask();
  await view.call(conversation.setDraft, null, { text: 'Old' });
  await open();
  const draft = (owner: string | null) => view.inPage(({ draftOf }, owner) => draftOf(owner), owner);
  const read = view.holdNext(conversation.getDraft);
  // Two loads for the same owner at once must share one request, which the count below confirms.
  const loads = view.inPage(({ useComposerStore }) => Promise.all([null, null].map(useComposerStore.getState().load)));
  await read.arrived;
  view.refuseNext(conversation.setDraft, 'Full');
  // Typed while the read is held, so the stored text Old arrives later and must not replace it.
  await field().fill('New');
  read.release();
  await loads;
  expect(view.sent(conversation.getDraft)).toHaveLength(1);
  const error = 'Draft is retained here but could not be saved: Error: Full';
  await expect.poll(() => draft(null)).toMatchObject({ text: 'New', error });

  await view.inPage(({ useComposerStore }) => useComposerStore.getState().retry(null));
  expect((await view.call(conversation.getDraft, null)).text).toBe('New');
  view.refuseNext(conversation.setDraft, 'Full');
  await view.inPage(({ useComposerStore }, id) => useComposerStore.getState().move(null, id), id);
  // The source was saved by the retry and has no error. The target holds the text as well, with
  // the error of its refused write.
  expect([await draft(null), await draft(id)]).toMatchObject([
    { text: 'New', error: null },
    { text: 'New', error },
  ]);
});

test('a seed does not overwrite a draft that could not be read', async () => {
  await view.call(conversation.setDraft, null, { text: 'Stored' });
  await view.open();
  // Drops the draft held in the page, so that the append has to read the stored one first.
  await view.inPage(({ useComposerStore }) => useComposerStore.getState().forget(null));
  view.refuseNext(conversation.getDraft, 'Busy');
  await view.inPage(({ useComposerStore }) => useComposerStore.getState().append(null, 'Seed'));
  await view.inPage(({ useComposerStore }) => useComposerStore.getState().retry(null));
  await expect.poll(async () => (await view.call(conversation.getDraft, null)).text).toBe('Stored\n\nSeed');
});

test('a change during the read hides nothing of the other half of a stored draft', async () => {
  const [a, b] = [await newTask(), await newTask()];
  await view.call(conversation.setDraft, a, { text: 'Stored' });
  await view.call(conversation.setDraft, b, { attachments: [file('old.txt')] });
  await open();
  // Each row changes one half of the draft while its read is held. The other half must still come
  // from the store once the read is released.
  for (const [id, change, expected] of [
    [a, () => attach(file('new.txt')), { draft: 'Stored', files: ['new.txt'] }],
    [b, () => field().fill('Typed'), { draft: 'Typed', files: ['old.txt'] }],
  ] as const) {
    await select(id);
    const read = view.holdNext(conversation.getDraft);
    const load = view.inPage(({ useComposerStore }, id) => useComposerStore.getState().load(id), id);
    await read.arrived;
    await change();
    read.release();
    await load;
    expect(await state()).toMatchObject(expected);
  }
});
