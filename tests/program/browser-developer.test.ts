// Browser Developer Mode in the real program: the user decides in the panel, and a model reads through real turns.

import { readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterAll, expect, test } from 'vitest';
import { browser, chat, conversation, errorMessage, type Fields, permissions, settings, tools } from '#bridge';
import { FRAME } from '#tests/program';
import { startScriptedProvider } from '#tests/provider';
import { launchProgram } from '#tests/running';
import { startSite } from '#tests/site';
import { tempFolder } from '#tests/temp';

/**
 * Each line holds one secret, so the counts below expect one redaction per line, 7 in all. The
 * forms differ on purpose: JSON fields, JSON nested as an escaped string, a cookie beside a
 * harmless one, and an authorization header.
 */
const SECRET_LINES = [
  '{"password":"Tr0ub4dor&3"}',
  '{"password":"correct horse battery"}',
  '{"session_id":"s3cr3t"}',
  '{"secretAccessKey":"wJalrXUtn"}',
  '{"body":"{\\"access_token\\":\\"gho-abc123\\"}"}',
  'Cookie: lang=en; sid=SECRET-SID',
  'Authorization: Token 0123456789abcdef',
];
/**
 * The dots in `horse.battery` and `Token.0123456789abcdef` also match a plus sign or another
 * single character in place of the space.
 */
const SECRETS = /Tr0ub4dor|horse.battery|s3cr3t|wJalrXUtn|gho-abc123|SECRET-SID|Token.0123456789abcdef/;

const provider = await startScriptedProvider({ strict: true });
const bank = await startSite({ '/': `<script>console.log('bank'); fetch('/balance')</script>` });
/**
 * The page at `/secrets` sends each line through the console, a query string and a request header.
 * `/lines` then returns them in its response headers and body.
 */
const site = await startSite({
  '/login': (_, response) => response.writeHead(302, { Location: '/home' }).end(),
  '/home': `<script>console.log('home')</script>`,
  '/secrets': `<script>(async () => {
    for (const line of ${JSON.stringify(SECRET_LINES)}) {
      console.log(line);
      await fetch('/echo?line=' + encodeURIComponent(line), { headers: { 'X-Line': line } });
    }
    for (const path of ['/lines', '/large']) await (await fetch(path)).text();
  })()</script>`,
  '/lines': (_, response) => response.setHeader('X-Line', SECRET_LINES).end(SECRET_LINES.join('\n')),
  '/large': (_, response) => response.end('x'.repeat(70_000)),
});
afterAll(site.close);
afterAll(bank.close);
afterAll(() => provider.close());

test('a model reads only what the user allows, learns no secret, and can be stopped', async () => {
  const userData = tempFolder();
  // Written before the launch, so that the program starts with the scripted provider.
  writeFileSync(join(userData, 'settings.json'), JSON.stringify(provider.settings));
  const { page, call, output, stop } = await launchProgram({ userData, env: { OSKAVEL_NO_SANDBOX: '1' } });
  await page.waitForSelector(FRAME);
  await call(settings.set, { toolSurface: 'full', toolResultSpill: false, debugTrace: true });
  // The tools themselves are allowed globally, so the refusals below come from Developer Mode and
  // its decisions per site.
  await call(permissions.setGlobalPolicy, 'browser_network_body', 'allow');
  await call(permissions.setGlobalPolicy, 'browser_network_observe', 'allow');
  await call(permissions.setGlobalPolicy, 'browser_open', 'allow');
  const { id: conversationId } = await call(conversation.create, provider.model);
  const tab = { id: 'tab-1' };

  const send = () => call(chat.send, { conversationId, model: provider.model, content: 'Go' });
  /** A turn of one call. Answers the result as the model read it. */
  async function use(name: string, args: Fields = {}): Promise<string> {
    provider.script({ call: `browser_${name}`, args }, 'Done');
    await send();
    // After the tool call the model is asked again, with the result as the last message. The reply
    // `Done` ends the turn, which leaves that request as the latest one.
    return String(provider.chats.at(-1)!.messages.at(-1)!.content);
  }
  const open = (url: string) => use('open', { url });
  const listed = async (list: string, args?: Fields): Promise<Fields[]> =>
    JSON.parse(await use(`${list}_observe`, args)).entries;

  await open(`${site.origin}/home`);
  // There are two gates, checked in turn: the mode must be enabled, and then the site's origin
  // must be allowed.
  expect(await use('console_observe')).toBe('Error: Browser Developer Mode is disabled');
  await call(browser.developerSetEnabled, { enabled: true });
  expect(await use('console_observe')).toBe(`Error: Browser Developer Mode is not trusted for ${site.origin}`);
  await call(browser.developerSetSitePolicy, { ...tab, decision: 'allow', origin: site.origin });
  // The page logged this before the permission was given, and it is listed all the same.
  expect(await listed('console')).toMatchObject([{ text: 'home' }]);

  await open(bank.origin);
  expect(await use('console_observe')).toBe(`Error: Browser Developer Mode is not trusted for ${bank.origin}`);
  await call(settings.set, { browserDeveloperSitePolicies: { [site.origin]: 'allow', [bank.origin]: 'deny' } });
  await open(`${site.origin}/login`);
  expect(await listed('network', { url: '/login' })).toMatchObject([{ status: 302 }]);
  expect(await listed('network', { url: '/home' })).toMatchObject([{ status: 200 }]);
  // One `home` from each visit. Nothing from the bank appears, though it was open in between and
  // logged a line too.
  expect(await listed('console')).toMatchObject([{ text: 'home' }, { text: 'home' }]);
  expect(await listed('network', { url: `${bank.origin}/` })).toEqual([]);

  await open(`${site.origin}/secrets`);
  // `/large` is fetched last, so once it has finished the page has sent everything counted below.
  await expect.poll(() => listed('network', { url: '/large' })).toMatchObject([{ finishedAt: expect.any(Number) }]);
  const body = async (url: string) =>
    JSON.parse(await use('network_body', { request_id: (await listed('network', { url }))[0]!.requestId }));
  expect(await listed('console', { text: '[REDACTED]' })).toHaveLength(SECRET_LINES.length);
  // The brackets are left out of the filter because an address may carry them escaped.
  expect(await listed('network', { url: 'REDACTED' })).toHaveLength(SECRET_LINES.length);
  expect((await body('/lines')).body.match(/REDACTED/g)).toHaveLength(SECRET_LINES.length);
  // `bytes` gives the full size, while the body is cut at 16,384 characters.
  expect(await body('/large')).toMatchObject({ bytes: 70_000, truncated: true, body: 'x'.repeat(16_384) });

  await call(browser.developerDetach, tab);
  provider.otherwise({ call: 'browser_trace_window', args: { duration_ms: 10_000 } });
  // The turn is left running so that it can be cancelled. The handler is attached at once, which
  // turns the expected rejection into its message.
  const tracing = send().catch(errorMessage);
  // A session shows that the trace has begun; cancelling earlier would not prove that a running
  // tool stops.
  await expect.poll(async () => (await call(browser.developerStatus, tab)).session).not.toBeNull();
  expect((await call(browser.developerAttach, tab)).observation).not.toBeNull();
  await call(chat.cancel, conversationId);
  expect(await tracing).toBe('user-interrupt');
  await expect
    .poll(async () => (await call(tools.getCallsForConversation, conversationId, 1))[0])
    .toMatchObject({ name: 'browser_trace_window', status: 'error' });
  // The session is gone although the trace had most of its 10 seconds left and the user had
  // attached as well.
  expect(await call(browser.developerStatus, tab)).toMatchObject({ session: null, observation: null });
  expect(JSON.parse(await use('trace_window', { duration_ms: 100 }))).toMatchObject({ durationMs: 100 });
  // Without a filter there are 7 entries again: attaching anew has neither lost nor doubled the
  // page's lines.
  expect(await listed('console')).toHaveLength(SECRET_LINES.length);

  // Read before the program stops, as the page goes with it.
  const events = await page.evaluate('recordedEvents');
  await stop();
  const files = readdirSync(userData, { recursive: true, withFileTypes: true })
    .filter((file) => file.isFile() && !file.parentPath.includes('view-profile'))
    .map((file) => readFileSync(join(file.parentPath, file.name), 'latin1'));
  const everything = [JSON.stringify([provider.chats, events]), output(), ...files];
  // Guards the next check: finding no secret would mean little if the files searched held no trace
  // of these lines.
  expect(files.some((text) => text.includes('[REDACTED]'))).toBe(true);
  expect(everything.flatMap((text) => text.match(SECRETS) ?? [])).toEqual([]);
});
