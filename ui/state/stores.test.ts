/*
 * Tests the interface's stores inside a page, with a back end whose answers a test can steer. A
 * test opens the page and runs store actions through `view.inPage`, while `view.call` goes to the
 * back end directly, to prepare data or to check what was stored. Answers are held, refused or
 * made up by naming a bridge call, and this has to be set before the action that sends the
 * request. What counts is the store's state, the toasts and the requests that `view.sent` and
 * `view.requests` recorded.
 */
import { describe, expect, test } from 'vitest';
import {
  type Automation,
  type AutomationRunOutcome,
  automations,
  conversation,
  hooks,
  mcp,
  memory,
  model,
  plan,
  type RagCollection,
  rag,
  type SkillRecord,
  settings,
  skills,
} from '#bridge';
import { useView } from '#tests/view';

const view = useView<typeof import('./stores.test-page')>({ page: new URL('./stores.test-page.tsx', import.meta.url) });

/**
 * Only the notices still on screen, oldest first. A list compared with `toEqual` therefore also
 * shows that no other notice came up.
 */
const toasts = () => view.inPage(({ toasts }) => toasts());

describe('settings', () => {
  const shown = () => view.inPage(({ useSettingsStore }) => useSettingsStore.getState().settings);
  // Read from the root element's own style, so it tells whether the colours followed the setting
  // and not just whether the store changed.
  const background = () => view.page.evaluate(() => document.documentElement.style.getPropertyValue('--bg-primary'));
  const load = () =>
    view.inPage(async ({ useSettingsStore }) => {
      await useSettingsStore.getState().loadSettings();
      return useSettingsStore.getState().loaded;
    });

  test('a refused change is taken back with its colours, and the next one stays', async () => {
    await view.open();
    await load();
    const dark = await background();
    // While the first answer is held, the second change has to wait behind it. Both are then
    // pending at once, which is the state that a refusal must untangle.
    const first = view.holdNext(settings.set);
    // The second promise is enough to wait for, because it settles when its own write and the one
    // before it are answered.
    const written = view.inPage(({ useSettingsStore }) => {
      void useSettingsStore.getState().updateSettings({ themeMode: 'light' });
      return useSettingsStore.getState().updateSettings({ followUpBehavior: 'queue' });
    });
    await first.arrived;
    expect(await shown()).toMatchObject({ themeMode: 'light', followUpBehavior: 'queue' });
    expect(await background()).toBe('#ffffff');
    // Both changes show already, but only the first has gone out. The second must not travel with
    // it, or the refusal would take both back.
    expect(view.sent(settings.set)).toEqual([[{ themeMode: 'light' }]]);

    first.refuse('The disk is full');
    await written;

    expect(await background()).toBe(dark);
    // The refused change leaves the pending list and the other is laid over the confirmed record
    // again: `themeMode` falls back to dark while `followUpBehavior` stays at queue.
    expect(await shown()).toMatchObject({ themeMode: 'dark', followUpBehavior: 'queue' });
    expect(await view.call(settings.get)).toMatchObject({ themeMode: 'dark', followUpBehavior: 'queue' });
    expect(await toasts()).toEqual(['Could not save settings. Unsaved changes were reverted.']);
  });

  test('changes of one map in the same tick are all stored, but for a refused one', async () => {
    await view.open();
    await load();
    view.refuseNext(settings.set, 'The disk is full');
    await view.inPage(({ useSettingsStore }) => {
      const { updateSettings } = useSettingsStore.getState();
      // A function and not a plain patch, since a patch would replace the whole map. It is asked
      // again when its write begins, so the refused key, which was in the shown map when a and b
      // were added, is not carried along.
      const tune = (id: string) =>
        updateSettings(({ modelConfig }) => ({ modelConfig: { ...modelConfig, [id]: { topP: 0.5 } } }));
      return Promise.all(['refused', 'a', 'b'].map(tune));
    });
    expect(Object.keys((await view.call(settings.get)).modelConfig)).toEqual(['a', 'b']);
    expect(Object.keys((await shown()).modelConfig)).toEqual(['a', 'b']);
    // The first change goes out alone. The change for a finds it pending and opens a waiting
    // batch, and b joins that batch, so three changes make two writes. Within the batch b is asked
    // with a already laid over the confirmed settings, which keeps both keys.
    expect(view.sent(settings.set), 'those that waited went out together').toHaveLength(2);
  });

  test('a load counts neither when it fails nor when a change overtakes it', async () => {
    await view.open();
    view.refuseNext(settings.get, 'EIO');
    expect(await load()).toBe(false);
    expect(await toasts()).toEqual(['Could not load settings. Try reopening Settings.']);

    // The read is on its way before the change is made, so its answer may hold the settings from
    // before that change.
    const read = view.holdNext(settings.get);
    const overtaken = load();
    await read.arrived;
    // This write is answered before the read is released, so nothing is pending any more. Only the
    // revision, which the change raised, shows that the answer is out of date; it is dropped and
    // `loaded` stays false.
    await view.inPage(({ useSettingsStore }) => useSettingsStore.getState().updateSettings({ fontSize: 15 }));
    read.release();
    expect(await overtaken).toBe(false);
    expect(await load()).toBe(true);
  });
});

test('a refused model rejects for its caller alone, and a load waits for the writes', async () => {
  await view.open();
  view.refuseNext(model.setActive, '');
  const outcome = await view.inPage(async ({ useModelStore }) => {
    const { setActiveModel, loadModels } = useModelStore.getState();
    // The catch is attached at once, so the refusal becomes a value to compare and cannot go
    // unhandled while the other calls are awaited.
    const refused = setActiveModel('gpt-5.5').catch((error: Error) => error.message);
    await Promise.all([setActiveModel('deepseek-v4-pro'), loadModels()]);
    return [await refused, useModelStore.getState().activeModel, useModelStore.getState().models.length > 0];
  });
  expect(outcome).toEqual(['Could not save the selected model.', 'deepseek-v4-pro', true]);
  const channels = view.requests.map(({ channel }) => channel).filter((channel) => channel.startsWith('model:'));
  // The load starts while the writes are under way, yet its two requests come after both of them.
  // Asked earlier, it could bring back a model that is about to be replaced.
  expect(channels).toEqual(['model:setActive', 'model:setActive', 'model:list', 'model:getActive']);
});

test('the plan store shows and changes only the task that it followed last', async () => {
  const [a, b] = [await view.call(conversation.create, 'm'), await view.call(conversation.create, 'm')];
  const planOfA = await view.call(plan.update, a.id, { steps: [{ text: 'Of A' }] });
  await view.call(plan.update, b.id, { steps: [{ text: 'Of B' }] });
  await view.open();
  // The callback runs in the page and cannot see the test's variables, so the id is handed over as
  // an argument.
  const follow = (id: string) =>
    view.inPage(({ usePlanStore }, id) => usePlanStore.getState().loadForConversation(id), id);
  // The answer for a is held until b has been followed and loaded. It then arrives last, and must
  // not replace the plan of b.
  const slow = view.holdNext(plan.get);
  const first = follow(a.id);
  await slow.arrived;
  await follow(b.id);
  slow.release();
  await first;

  const outcome = await view.inPage(
    async ({ usePlanStore }, { foreign, own }) => {
      // Three ways in which a conversation that is not followed could leak into the view: changing
      // its statuses, a pushed plan, and plan mode. The call for b in between shows that the
      // followed one can still be changed.
      const { applyUpdate, setAllStatuses, enterPlanMode } = usePlanStore.getState();
      const approved = [await setAllStatuses(foreign.conversationId, 'done'), await setAllStatuses(own, 'done')];
      applyUpdate(foreign);
      await enterPlanMode(foreign.conversationId);
      return { approved, ...usePlanStore.getState() };
    },
    { foreign: planOfA, own: b.id },
  );
  expect(outcome).toMatchObject({
    approved: [false, true],
    snapshot: { steps: [{ text: 'Of B', status: 'done' }] },
    planModeActive: false,
  });
});

describe('memory', () => {
  // Clears the back end first, so that the counts and copy names do not depend on earlier tests.
  // The memories are written before the page opens and loaded at the end, so the store starts out
  // with them.
  async function openWith(...names: string[]) {
    await view.call(memory.clear);
    for (const name of names) await view.call(memory.write, { name, type: 'user', body: `Body of ${name}` });
    await view.open();
    await view.inPage(({ useMemoryStore }) => useMemoryStore.getState().loadMemories());
  }

  test('a copy never replaces a memory, however long the name', async () => {
    const long = 'x'.repeat(60);
    await openWith('notes', 'notes_copy', 'notes_copy_2', long);
    const copies = await view.inPage(
      async ({ useMemoryStore }, names) => {
        const made = [];
        // One after another, so that the second copy of the long name meets the first and has to
        // take a number.
        for (const name of names) made.push((await useMemoryStore.getState().duplicateEntry(name))?.name ?? null);
        return made;
      },
      ['notes', long, long, 'unknown'],
    );
    // The suffix counts towards a length of 60, so the name is cut to make room: 55 characters and
    // `_copy`, then 53 and `_copy_2`. For notes, the plain suffix and number 2 are taken, which
    // leaves 3. An unknown name gives null.
    expect(copies).toEqual(['notes_copy_3', `${'x'.repeat(55)}_copy`, `${'x'.repeat(53)}_copy_2`, null]);
    // Four memories from the start and three copies. A copy that had replaced a memory would make
    // the sum smaller.
    await view.page.getByText('7 memories').waitFor();
  });

  test('an edit replaces the old name', async () => {
    await openWith('notes');
    const names = await view.inPage(async ({ useMemoryStore }) => {
      // The function is kept and not its result: a state taken before an await would still show
      // the old entries afterwards.
      const store = useMemoryStore.getState;
      await store().writeMemory({ name: 'Renamed', type: 'user', body: 'New', replaces: 'notes' });
      return store().entries.map(({ name }) => name);
    });
    expect(names).toEqual(['renamed']);
  });

  test('an export brings the memories back after a clearing, and a refused deletion is reported', async () => {
    await openWith('notes');
    view.refuseNext(memory.delete, 'Read-only');
    const steps = await view.inPage(async ({ useMemoryStore }) => {
      const store = useMemoryStore.getState;
      // Trimmed and sorted, so that neither the order of the memories nor the space around a text
      // matters to the comparison.
      const texts = () =>
        store()
          .memories.map(({ content }) => content.trim())
          .sort();
      await store().addMemory(' Likes tea ');
      const deleted = await store().deleteEntry('notes');
      // The texts are read before the export is awaited, and the refused deletion must have left
      // the body of notes among them.
      const [added, exported] = [texts(), await store().exportMemories()];
      await store().clearAll();
      const cleared = texts();
      // A malformed import rejects and leaves no toast, unlike the refused deletion, so the caller
      // has to handle it. `String` turns the error into text that can leave the page.
      const refusal = await store().importMemories('{}').catch(String);
      await store().importMemories(exported!);
      return { deleted, added, cleared, refusal, imported: texts() };
    });
    expect(steps).toEqual({
      deleted: false,
      added: ['Body of notes', 'Likes tea'],
      cleared: [],
      refusal: 'Error: Import JSON must be an array',
      imported: ['Body of notes', 'Likes tea'],
    });
    expect(await toasts()).toEqual(['Failed to delete memory: Read-only']);
  });

  test('a selector of derived counts renders only when a memory changes', async () => {
    await openWith('notes');
    // Waits until the loaded memory is drawn, so that its render is not counted after the reset.
    await view.page.getByText('1 memories').waitFor();
    const count = await view.inPage(async ({ useMemoryStore, renders }) => {
      renders.count = 0;
      // Touches the store without changing a memory. The selector has to give back the same counts
      // object here, since a new one from each call would make the component render again.
      await useMemoryStore.getState().loadBrokenLinks();
      return renders.count;
    });
    expect(count).toBe(0);
  });
});

describe('connectors', () => {
  test('a closed preview stays closed when its answer comes', async () => {
    view.answer(mcp.readResource, (_, uri) => [{ uri, text: 'Hello' }]);
    await view.open();
    const previews = await view.inPage(async ({ useMcpStore }) => {
      const { readResource, closePreview } = useMcpStore.getState();
      await readResource('docs', 'doc://1');
      const opened = useMcpStore.getState().preview;
      // Not awaited, so that the preview is closed while its answer is still on the way.
      const reading = readResource('docs', 'doc://2');
      closePreview();
      await reading;
      return [opened, useMcpStore.getState().preview];
    });
    expect(previews).toMatchObject([{ contents: [{ text: 'Hello' }], loading: false }, null]);
  });

  test('pages are added once, and a failed reload keeps them', async () => {
    view.answer(mcp.listResources, (_, cursor) =>
      cursor
        ? { items: [{ uri: 'doc://2', name: 'two' }] }
        : { items: [{ uri: 'doc://1', name: 'one' }], nextCursor: 'c' },
    );
    view.answer(mcp.listResourceTemplates, () => ({ items: [] }));
    await view.open();
    await view.inPage(async ({ useMcpStore }) => {
      const { loadInventory, loadMoreResources } = useMcpStore.getState();
      await loadInventory('docs');
      // Two calls at once must share one request, or the second page would be added twice. The
      // third call finds no cursor left and asks for nothing, so two requests are made in all.
      await Promise.all([loadMoreResources('docs'), loadMoreResources('docs')]);
      await loadMoreResources('docs');
    });
    expect(view.sent(mcp.listResources)).toHaveLength(2);

    view.refuseNext(mcp.listResourceTemplates, 'Timed out');
    await view.inPage(({ useMcpStore }) => useMcpStore.getState().loadInventory('docs'));
    // The list keeps both pages next to the error and does not shrink to the first page or to
    // nothing.
    expect(await view.inPage(({ useMcpStore }) => useMcpStore.getState().inventories.docs)).toMatchObject({
      resources: [{ name: 'one' }, { name: 'two' }],
      loading: false,
      error: 'Timed out',
    });
  });
});

test('the library reloads its open collection when a job ends, and tells of a file that has no row', async () => {
  view.answer(rag.collection.create, (input) => ({ ...input, id: 'c1' }) as RagCollection);
  view.answer(rag.document.list, () => []);
  await view.open();
  await view.inPage(async ({ useRagStore }) => {
    const { createCollection, applyProgress } = useRagStore.getState();
    await createCollection('Papers');
    // Both events belong to one job. The first reports it under way, and the second ends it with
    // an error.
    const job = { jobId: 'j1', displayName: 'a.pdf', progress: 0 };
    applyProgress({ ...job, documentId: 'd1', phase: 'loading' });
    applyProgress({ ...job, documentId: '', phase: 'error', error: 'No such file' });
  });
  // The test gives only a name, so the embedder in the request is the store's own choice.
  expect(view.sent(rag.collection.create)).toEqual([[{ name: 'Papers', embedderId: 'bge-small-en-v1.5' }]]);
  // Polled, because `applyProgress` is not awaited and the request may follow a little later.
  // Exactly one listing is expected.
  await expect.poll(() => view.sent(rag.document.list)).toEqual([['c1']]);
  expect(await toasts()).toEqual(['a.pdf: No such file']);
});

test('skills say whether they were saved, and are switched off when they go', async () => {
  const listed = ['a', 'b', 'c'].map((id) => ({ id, name: id.toUpperCase() }) as SkillRecord);
  view.answer(skills.list, () => listed);
  view.answer(skills.update, () => null);
  view.refuseNext(skills.create, 'Name taken');
  view.refuseNext(skills.delete, 'Read-only');
  await view.open();
  const outcome = await view.inPage(async ({ useSkillsStore }) => {
    const store = useSkillsStore.getState;
    const input = { name: 'A', description: '', content: 'Text' };
    // Besides their answers, both calls reload the list even after a refusal. This fills `skills`
    // for the event below.
    const saved = [await store().createSkill(input), await store().updateSkill('a', input)];
    // The active ids become c, gone, b, a. The event drops gone, which is not in the list, and the
    // deletion drops b although the back end refuses it. What remains keeps its order: c, a.
    for (const id of ['c', 'gone', 'b', 'a']) store().toggleSkill(id);
    store().setSkillsFromEvent(store().skills);
    await store().deleteSkill('b');
    return { saved, active: store().activeSkillIds };
  });
  expect(outcome).toEqual({ saved: [false, true], active: ['c', 'a'] });
  expect(await toasts()).toEqual(['Failed to create skill: Name taken', 'Failed to delete skill: Read-only']);
});

test('a failed run of an automation is no success', async () => {
  // The request itself succeeds and only the status in its answer tells of the failure. The text
  // of the second toast comes from `lastResult` in the list.
  view.answer(automations.runNow, () => ({ status: 'failed' }) as AutomationRunOutcome);
  view.answer(automations.list, () => [{ id: 'a1', lastResult: '[error] No key' } as Automation]);
  await view.open();
  expect(await view.inPage(({ useAutomationsStore }) => useAutomationsStore.getState().runNow('a1'))).toBe(false);
  expect(await toasts()).toEqual(['Automation queued.', 'Run failed: [error] No key']);
});

test('a hook is listed once it is created, and a refused test leaves the last one', async () => {
  await view.open();
  const tryOut = (code: string) =>
    view.inPage(({ useHooksStore }, code) => useHooksStore.getState().test({ code, event: 'agentStop' }), code);
  await view.inPage(({ useHooksStore }) =>
    useHooksStore.getState().create({ event: 'agentStop', label: 'L', command: '1' }),
  );
  await tryOut('1 + 1');
  // The refused test answers null, and `lastTest` must go on showing the code of the one before.
  view.refuseNext(hooks.test, 'Busy');
  expect(await tryOut('2 + 2')).toBeNull();
  expect(await view.inPage(({ useHooksStore }) => useHooksStore.getState())).toMatchObject({
    hooks: [{ label: 'L' }],
    lastTest: { code: '1 + 1' },
  });
});

test('a provider is usable with a key or without need of one, and a failed refresh keeps the list', async () => {
  await view.open();
  const refresh = () =>
    view.inPage(async ({ useProvidersStore }) => {
      const { refresh, hasKey, canUse } = useProvidersStore.getState();
      await refresh();
      return ['ollama', 'deepseek', 'unknown'].map((id) => [hasKey(id), canUse(id)]);
    });
  // Pairs of has a key and can be used. Ollama needs no key, deepseek lacks the one it needs, and
  // an unknown provider is not usable.
  const expected = [
    [false, true],
    [false, false],
    [false, false],
  ];
  expect(await refresh()).toEqual(expected);
  view.refuseNext(settings.listProviderKeys, 'Locked');
  expect(await refresh()).toEqual(expected);
});

test('slash commands are listed and filled in, and an unknown one is no failure', async () => {
  await view.open();
  const outcome = await view.inPage(async ({ useSlashCommandsStore }) => {
    const store = useSlashCommandsStore.getState;
    await store().load();
    const names = store().commands.map(({ name }) => name);
    return { names, known: await store().resolve('explain', 'the parser'), unknown: await store().resolve('nope') };
  });
  expect(outcome).toMatchObject({
    names: expect.arrayContaining(['explain', 'review']),
    known: { prompt: expect.stringContaining('the parser') },
    unknown: null,
  });
  // An unknown command is a plain null for the caller to deal with, so it must not raise a notice.
  expect(await toasts()).toEqual([]);
});
