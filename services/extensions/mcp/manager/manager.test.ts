/*
 * Drives the MCP manager end to end, against child processes started by fixtures and against a
 * hosted test server that records requests and can be told to refuse them. `useManager` supplies
 * the desktop and the list of announced statuses, and most checks compare that list or the view of
 * a server. The clock is moved by hand, except in the shutdown test. So a test first waits with
 * `until` for something real to happen, and only then advances the timers that depend on it.
 */
import { readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { describe, expect, test, vi } from 'vitest';
import { askUser, mcp } from '#bridge';
import { patchSettings } from '#services/settings';
import { getAskUserRuntime } from '#services/tools';
import { isAlive } from '#tests/commands';
import { localServer, writeServerList } from '#tests/mcp';
import { tempFolder } from '#tests/temp';
import { getConfigPath, loadConfigs, validateConfigs } from '../config/servers-file';
import { hostedServer, pidsIn, processOf, until, useManager, view, work } from '../fixtures/manager';
import { mcpManager } from './manager';
import { readMcpCallTimeoutMs } from './requests';

const { desktop, start, statuses } = useManager();
const text = (text: string) => ({ type: 'text', text });

/** Lets the waits between the three attempts pass, each after its attempt has failed. */
async function passFailedAttempts(count: number): Promise<void> {
  // The spy must be in place before the first attempt fails, so callers start this function before
  // or together with the connection.
  const warnings = vi.spyOn(console, 'warn');
  // Three attempts have two waits between them, so a count of 3 gives the same two rounds as 2.
  for (const [index, waitMs] of [1000, 3000].slice(0, count).entries()) {
    // The wait for the next attempt begins only after a failure. A clock advanced earlier would
    // move past nothing, and the retry would then never come.
    await until(() => warnings.mock.calls.some(([line]) => line.includes(`Connection attempt ${index + 1}`)));
    vi.advanceTimersByTime(waitMs);
  }
}

describe('the server list', () => {
  test('a missing file gets the defaults, and a wrong entry is refused', () => {
    const path = join(tempFolder(), 'servers.json');
    expect(loadConfigs(path).map(({ id }) => id)).toEqual(['gmail', 'drive', 'chrome']);
    // The third default, `chrome`, must name its package with an exact three-part version, not a
    // range or a tag.
    expect(loadConfigs(path)[2]?.args?.[0]).toMatch(/@\d+\.\d+\.\d+$/);

    const entry = localServer('a');
    // Each is laid over an otherwise valid second entry, so one wrong field alone must cause the
    // refusal. The id `a` is wrong only because the first entry has it.
    const wrongs = [{ id: ' ' }, { id: 'a' }, { transport: 'sse' }, { auth: 'x' }, { args: [1] }, { env: { A: 1 } }];
    for (const wrong of wrongs) {
      expect(() => validateConfigs([entry, { ...entry, id: 'b', ...wrong }])).toThrow('Invalid or duplicate');
    }
  });

  test('a managed default takes the new command, and keeps what the user chose', async () => {
    // The entry is disabled, which is why no status may be announced below. `note` stands for a
    // field that the program does not know and must still write back.
    const own = { ...localServer('repl'), name: 'Mine', enabled: false, note: 'kept' };
    writeServerList(desktop.userData, [own]);
    await mcpManager.initialize();
    const desired = { ...localServer('repl'), args: ['moved.js'] };

    // The first call finds other arguments and stores them. The second compares with what the
    // first stored, and so changes nothing.
    expect([1, 2].map(() => mcpManager.upsertManagedDefault(desired))).toEqual(['updated', 'unchanged']);
    expect(JSON.parse(readFileSync(getConfigPath(), 'utf8'))).toEqual([{ ...own, args: ['moved.js'] }]);
    expect(statuses()).toEqual([]);
  });

  test('Reconnect takes up an edit of the file', async () => {
    await start(localServer('x'), localServer('gone'));
    writeServerList(desktop.userData, [localServer('x', { tools: ['new'] })]);
    // Three cases in one: `x` is still in the file and gets its new tools, `gone` was removed from
    // it and is dropped, and `unknown` was never there and is ignored.
    for (const id of ['x', 'gone', 'unknown']) await desktop.call(mcp.reconnect, id);
    expect(mcpManager.getAllTools()).toMatchObject([{ serverId: 'x', tools: [{ name: 'new' }] }]);
  });
});

describe('local servers', () => {
  test('one that prints and logs a lot works, in an empty folder, with all pages of its tools', async () => {
    // JavaScript cannot compile the pattern `(?i)x`, so a client that built a validator for this
    // schema would fail. The tool must be listed all the same, whereas the one named 7 is left
    // out.
    const odd = { name: 'odd', outputSchema: { type: 'object', properties: { a: { pattern: '(?i)x' } } } };
    await start(localServer('x', { fault: 'chatty', tools: ['work', odd, { name: 7 }, 'last'], pageSize: 2 }));
    expect(mcpManager.listTools('x').map(({ name }) => name)).toEqual(['work', 'odd', 'last']);

    const { cwd, pid } = await processOf('x');
    expect([cwd.startsWith(desktop.userData), readdirSync(cwd)]).toEqual([true, []]);
    // Twelve million characters are more than the library's own transport takes. The same process
    // id afterwards shows that the answer did not cost the server its process.
    expect(await work('x', { bytes: 12_000_000 })).toHaveLength(12_000_000);
    expect(await processOf('x')).toMatchObject({ pid });
    expect(statuses()).toEqual(['connecting', 'connected']);
  });

  test('one that cannot start says why, without its secrets', async () => {
    // Both must run together: `start` ends only when the attempts are used up, and these wait for
    // a clock that only `passFailedAttempts` moves.
    await Promise.all([passFailedAttempts(2), start(localServer('x', { fault: 'crashing' }))]);
    const error = 'The server ended with status 3: cannot open the database, API_KEY=[redacted]';
    expect(view('x')).toMatchObject({ status: 'error', error });
    await expect(work('x')).rejects.toThrow("MCP server 'x' is not connected");
  });

  test('one that keeps crashing is restarted three times, counted anew after a minute of connection', async () => {
    await start(localServer('x'));
    async function crash(): Promise<string> {
      // Counted before the kill, so that the wait below cannot end on the status from before the
      // crash.
      const heard = statuses().length;
      process.kill((await processOf('x')).pid, 'SIGKILL');
      await until(() => statuses().length > heard && view('x').status !== 'connecting');
      return view('x').status;
    }
    expect(await crash()).toBe('connected');
    // The crash above has used one restart. Without this minute only two would be left, and the
    // third crash in the loop would already end in `disconnected`.
    vi.advanceTimersByTime(60_000);
    for (const status of ['connected', 'connected', 'connected', 'disconnected']) expect(await crash()).toBe(status);
    expect(view('x').error).toBe('The server ended with SIGKILL');
  });

  test('no process outlives the shutdown, whatever was going on', async () => {
    // Nothing here moves the clock by hand, so delays in closing and retrying have to pass by
    // themselves.
    vi.useRealTimers();
    const pidFile = join(tempFolder(), 'pids');
    writeServerList(desktop.userData, [localServer('a', { pidFile }), localServer('b', { pidFile, fault: 'silent' })]);
    await mcpManager.initialize();
    const steps = [mcpManager.reconnect, mcpManager.disconnect, mcpManager.connect];
    for (let step = 0; step < 100; step++) {
      // Nothing is awaited, so the operations overlap. The arithmetic mixes them in a fixed order
      // that is the same in every run: step 4 gives (16 + 1) % 3 = 2, a connect, and 4 % 5 = 4
      // picks `b`.
      void steps[(step * step + (step >> 2)) % 3]!(step % 5 < 3 ? 'a' : 'b');
      // At steps 0, 25, 50 and 75 the loop waits until another process has started. Otherwise the
      // operations could cancel each other so fast that the shutdown had no process to end.
      if (step % 25 > 0) continue;
      const started = pidsIn(pidFile).length;
      void mcpManager.reconnect('b');
      await until(() => pidsIn(pidFile).length > started);
    }
    await mcpManager.shutdown();
    await until(() => !pidsIn(pidFile).some(isAlive));
    expect(mcpManager.getServers()).toEqual([]);
  });
});

describe.each(['sse', 'streamable-http'] as const)('a hosted server over %s', (transport) => {
  test.each([
    [1, { status: 'connected' }],
    [3, { status: 'error', error: expect.stringContaining('503') }],
  ])('that is unavailable %i times', async (times, outcome) => {
    const server = await hostedServer();
    // Each refusal fails one attempt. After one the second attempt connects, while three use up
    // all the attempts and leave the last error in view.
    server.refusals.push(...Array(times).fill(503));
    await Promise.all([passFailedAttempts(times), start(server.entry('x', transport))]);
    expect(view('x')).toMatchObject(outcome);
  });

  test('keeps its tools after one failure, and is reconnected when the check fails too', async () => {
    const server = await hostedServer();
    await start(server.entry('x', transport));
    // Connecting lists the tools once, so a second listing shows that the check after a failed
    // call has run.
    const listings = () => server.requests.filter(({ method }) => method === 'tools/list').length;

    server.refusals.push(500);
    await expect(work('x')).rejects.toThrow();
    await vi.advanceTimersByTimeAsync(5000);
    await until(() => listings() === 2);
    await work('x');
    expect(statuses()).toEqual(['connecting', 'connected']);

    // One refusal is for the call and one for the check. Two statuses were there before, and the
    // failed check adds three, hence the five awaited below.
    server.refusals.push(500, 500);
    await expect(work('x')).rejects.toThrow();
    await vi.advanceTimersByTimeAsync(5000);
    await until(() => statuses().length === 5);
    expect(statuses().slice(2)).toEqual(['error', 'connecting', 'connected']);
  });
});

test('an SSE server that never names its endpoint fails its attempt, and holds up no close', async () => {
  const server = await hostedServer({ fault: 'silent' });
  const started = start(server.entry('x', 'sse'));
  await until(() => server.requests.length === 1);
  // Started before the clock moves, because its spy must see the warning that the time-out of the
  // first attempt brings.
  const retried = passFailedAttempts(1);
  vi.advanceTimersByTime(60_000);
  await retried;
  await until(() => server.requests.length === 2);
  // The second attempt is hanging at this point. The disconnect must end it, and the pending
  // `start` must settle too, with no further time passing.
  await Promise.all([mcpManager.disconnect('x'), started]);
  expect(statuses()).toEqual(['connecting', 'disconnected']);
});

describe('tool calls', () => {
  test('every kind of result reaches the model', async () => {
    await start(localServer('x'));
    const image = { type: 'image', mimeType: 'image/png', data: 'AA==' };
    const file = (body: object) => ({ type: 'resource', resource: { uri: 'file:///a', ...body } });
    // Pairs of a raw result and what the caller gets. Texts come before the notes on parts that
    // cannot be shown, and structured content counts only where there is no text.
    const cases = [
      [{ content: [text('a'), image, file({ text: 'b' })] }, 'a\nb\n[image image/png not shown]'],
      [{ content: [file({ blob: 'AA==' })], structuredContent: { n: 1 } }, '{"n":1}\n[resource file:///a not shown]'],
      [{ content: { odd: true } }, { odd: true }],
      [{}, ''],
      [{ content: [text('no'), text('way')], isError: true }, new Error('no\nway')],
      [{ content: [image], isError: true }, new Error('Tool call failed')],
    ];
    // The `catch` turns a rejection into a value, so errors and answers go through the same
    // comparison.
    for (const [result, answer] of cases) expect(await work('x', { result }).catch((error) => error)).toEqual(answer);
  });

  test('the setting is held between five seconds and what a timer can take', () => {
    const read = (mcpCallTimeoutMs: number) => {
      patchSettings({ mcpCallTimeoutMs });
      return readMcpCallTimeoutMs();
    };
    // 1000 is raised to the minimum, 0 and -1 both become 0, and 1e12 is cut to the largest delay
    // that fits a signed 32-bit number.
    expect([1000, 0, -1, 1e12].map(read)).toEqual([5000, 0, 0, 2_147_483_647]);
  });

  test('a stalled call times out, progress gives it more time, and a stop is no time-out', async () => {
    // With 0 the limit of 60 seconds holds, which the two steps of 30 seconds below add up to.
    patchSettings({ mcpCallTimeoutMs: 0 });
    await start(localServer('x'));
    const stop = new AbortController();
    const stalled = work('x', { hang: true });
    const progressing = work('x', { hang: true, progress: true }, stop.signal);
    vi.advanceTimersByTime(30_000);
    // This round trip gives the progress notice time to arrive. It restarts one clock at 30
    // seconds, so after the next step the stalled call has used 60 seconds and the progressing one
    // only 30.
    await work('x');
    vi.advanceTimersByTime(30_000);
    await expect(stalled).rejects.toThrow("MCP tool 'x__work' did not respond within 60s");
    stop.abort(new Error('Stopped'));
    await expect(progressing).rejects.toEqual(new Error('Stopped'));
  });

  test('a page opens only with consent, and the call waits for it beyond its time-out', async () => {
    await start(localServer('x'));
    const elicit = (url: string) => work('x', { elicit: { mode: 'url', url, message: 'Pay', elicitationId: 'e' } });
    const form = { message: 'Name?', requestedSchema: { type: 'object', properties: {} } };
    // A form and an address that is not a web page are both declined without a question to the
    // user, so the first question received below is the one for `pay.test`.
    expect([await work('x', { elicit: form }), await elicit('ftp://a.test/')]).toEqual(['decline', 'decline']);

    const call = elicit('https://pay.test');
    await until(() => desktop.received(askUser.onAwaiting).length > 0);
    const { requestId, question } = desktop.received(askUser.onAwaiting)[0]!;
    // The call's clock runs out in this time, but an open question keeps it from aborting the
    // call.
    vi.advanceTimersByTime(500_000);
    expect([question, desktop.opener.opened]).toEqual(['x wants to open pay.test. Pay', []]);
    getAskUserRuntime().respond(requestId, { kind: 'single', label: 'Open URL' });
    expect([await call, desktop.opener.opened]).toEqual(['accept', ['https://pay.test/']]);
    const pushed = desktop.received(mcp.onElicitationChanged).map(({ status }) => status);
    expect(pushed).toEqual(['awaiting-consent', 'declined', 'awaiting-consent', 'accepted']);
  });
});
