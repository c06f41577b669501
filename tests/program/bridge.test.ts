/*
 * Compares the bridge as declared with the bridge as the real page exposes it. The declarations
 * are flattened into one list, from which the expected channels and arguments are derived. One
 * test calls the page's methods and reads what the main process recorded; the other pushes events
 * from the main process and reads what the page's listeners heard. Both run with the interface's
 * scripts blocked, so that its own traffic does not mix in.
 */
import { expect, test } from 'vitest';
import { exposed, type Fields, isDeclaration, type Namespace, type PushedEvent, type Request } from '#bridge';
import { PROBED, probe } from '#tests/probe';
import { MEMBERS } from '#tests/program';
import { launchProgram } from '#tests/running';

const declared = declarationsOf(exposed);

/** Every request and event of a namespace, nested ones included, in the order of declaration. */
function declarationsOf(namespace: Namespace): (Request | PushedEvent)[] {
  // A group is one member with several events, so it is replaced by them. A plain object is a
  // nested namespace and is walked in turn.
  return Object.values(namespace).flatMap((member) => {
    if (!isDeclaration(member)) return declarationsOf(member);
    return member.kind === 'group' ? Object.values(member.events) : [member];
  });
}

/** The page with only its bridge: the interface would send requests of its own, and act on the events. */
async function launchWithoutInterface(env?: Record<string, string>) {
  const program = await launchProgram({ entry: PROBED, env });
  // The block must be in place before the reload, which then loads the page without its scripts.
  // `window.api` is still there, as the next call shows.
  await program.page.route('**/assets/*.js', (route) => route.abort());
  await program.page.reload();
  // Once a request is answered, the back end has the new page.
  await program.page.evaluate(() => window.api.app.getDataDir());
  return program;
}

test('every method of the real page reaches its channel once, with its arguments in order', async () => {
  const program = await launchWithoutInterface({ RECORD_REQUESTS: '1' });
  // `splice(0)` empties the record as it reads it, so each reading covers just the calls since the
  // last one.
  const takeRecorded = () => probe(program, ({ notes }) => notes.splice(0) as [string, ...unknown[]][]);
  const methods = MEMBERS.filter(({ kind }) => kind === 'request');
  const callAll = (args: unknown[]) =>
    program.page.evaluate(
      ({ methods, args }) =>
        Promise.all(
          methods.map(({ path }) => path.reduce((at, name) => at[name]!, window.api as unknown as Tree)(...args)),
        ),
      { methods, args },
    );
  // `pack` turns a method's arguments into those that are sent. An undefined one is written as
  // `<absent>`, which keeps it apart from null.
  const expected = (args: unknown[]) =>
    declared
      .filter((declaration): declaration is Request<unknown[]> => declaration.kind === 'request')
      .map(({ channel, pack }) => [
        channel,
        ...pack(...args).map((value) => (value === undefined ? '<absent>' : value)),
      ]);
  // Drops what was recorded during the launch.
  await takeRecorded();

  for (const args of [['a', null, { c: ['😀'] }, 'one too many'], [undefined, 2], []]) {
    await callAll(args);
    expect(await takeRecorded()).toEqual(expected(args));
  }
  // The expectations above are derived from the declarations, so a wrong `pack` would go unnoticed
  // there. These literal examples pin some down: surplus arguments are dropped, and two separate
  // ones can become a single object.
  expect(expected(['p', ['m'], 'extra'])).toEqual(
    expect.arrayContaining([
      ['model:importLive', { provider: 'p', ids: ['m'] }],
      ['shell:openExternal', 'p'],
      ['rag:query:run', 'p'],
    ]),
  );
  expect(expected([])).toEqual(
    expect.arrayContaining([['events:list', {}], ['ccImport:discover', {}], ['memory:list']]),
  );

  const reached = new Set(methods.map(({ channel }) => channel));
  const registered = await probe(program, ({ registered }) => registered);
  // The difference of 10 is listed next: 2 + 7 channels with a prefix, and `ping`.
  expect([reached.size, registered.length]).toEqual([375, 385]);
  expect(registered.filter((channel) => !reached.has(channel)).sort()).toEqual([
    ...['drain', 'list'].map((name) => `async-events:${name}`),
    ...['active', 'close', 'create', 'get', 'list', 'update', 'waive'].map((name) => `contracts:${name}`),
    'ping',
  ]);
  expect(await program.page.evaluate(() => [Object.keys(window.api).length, window.api.app.platform])).toEqual([
    52,
    process.platform,
  ]);
});

test('every event arrives once and in order, and not at all after its disposer ran', async () => {
  const program = await launchWithoutInterface();
  const events = declared.filter(({ kind }) => kind !== 'request');
  const channels = events.map(({ channel }) => channel);
  // The handle keeps the list and the disposers in the page, since functions cannot be sent back
  // to the test.
  const listening = await program.page.evaluateHandle(
    (subscriptions) => {
      const heard: unknown[] = [];
      // A member without a channel of its own is a group, whose listener already receives an
      // object naming the channel.
      const disposers = subscriptions.map(({ path, channel }) =>
        path.reduce(
          (at, name) => at[name]!,
          window.api as unknown as Tree,
        )((...args: unknown[]) => heard.push(channel ? { channel, payload: args[0] } : args[0])),
      );
      return { heard, disposers };
    },
    MEMBERS.filter(({ kind }) => kind !== 'request'),
  );
  async function pushAll() {
    await probe(
      program,
      ({ main }, channels) => {
        for (const channel of channels) main().send(channel, { message: channel });
      },
      ['chat:compressed', ...channels],
    );
    // Its answer travels behind the events.
    await program.call(exposed.app.getDataDir);
    const heard = await listening.evaluate(({ heard }) => heard.splice(0) as { channel: string; payload?: Fields }[]);
    // The services push events of their own as they start.
    return heard.filter(({ channel, payload }) => payload === undefined || payload.message === channel);
  }

  expect(new Set(channels).size).toBe(66);
  expect(await pushAll()).toEqual(
    events.map(({ channel, kind }) => ({ channel, payload: kind === 'signal' ? undefined : { message: channel } })),
  );
  await listening.evaluate(({ disposers }) => disposers.map((off) => off()));
  expect(await pushAll()).toEqual([]);
  // Both rounds reached this other listener, so the silence above is the work of the disposers.
  expect(await program.received(exposed.chat.onChunk)).toHaveLength(2);
});

/** The `api` object, walked by names. */
type Tree = { [name: string]: Tree } & ((...args: unknown[]) => () => void);
