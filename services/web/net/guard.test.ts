/*
 * Checks that the guard refuses addresses that are not public, both in the URL itself and behind a
 * name, and that the connection then uses the checked addresses. Name resolution is replaced by a
 * spy on network.lookup, so answers can change between two calls. One test talks to a real server
 * on the loopback address, and the redirect tests use simulated hosts that record their requests.
 */
import { once } from 'node:events';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { describe, expect, onTestFinished, test, vi } from 'vitest';
import { redirect, status, useInternet } from '#tests/internet';
import { assertPublicUrl, readCappedBody, safeFetch } from './guard';
import { network } from './network';

const answers = (...addresses: string[]) =>
  addresses.map((address) => ({ address, family: address.includes(':') ? 6 : 4 }));

test.each([
  ['http://2130706433/', 'Refused: 127.0.0.1 is loopback'],
  ['http://0x7f.1/', 'Refused: 127.0.0.1 is loopback'],
  ['http://172.31.255.255/', 'Refused: 172.31.255.255 is RFC1918 private'],
  ['http://192.168.1.1/', 'Refused: 192.168.1.1 is RFC1918 private'],
  ['http://169.254.169.254/', 'Refused: 169.254.169.254 is link-local (incl. cloud metadata 169.254.169.254)'],
  ['http://0/', 'Refused: 0.0.0.0 is unspecified / current network'],
  ['http://100.64.0.1/', 'Refused: 100.64.0.1 is carrier-grade NAT (shared address space)'],
  ['http://[::1]/', 'Refused: ::1 is IPv6 loopback'],
  ['http://[::]/', 'Refused: :: is IPv6 unspecified'],
  ['http://[FEBF::1]/', 'Refused: febf::1 is IPv6 link-local'],
  ['http://[fd00::1]/', 'Refused: fd00::1 is IPv6 unique-local'],
  ['http://[::ffff:10.0.0.1]/', 'Refused: ::ffff:a00:1 is IPv4-mapped (RFC1918 private)'],
  ['file:///etc/passwd', 'Refused URL scheme file:; only http and https are allowed'],
  ['x'.repeat(121), `Invalid URL: ${'x'.repeat(120)}…`],
])('%s is refused', async (url, message) => {
  await expect(assertPublicUrl(url)).rejects.toMatchObject({ name: 'UnsafeUrlError', message });
});

test('a public address is accepted as it stands, and a name only when all its addresses are public', async () => {
  // The lookup fails from the start, so the literal addresses below pass only if they never reach
  // DNS.
  const lookup = vi.spyOn(network, 'lookup').mockRejectedValue(new Error('ENOTFOUND'));
  for (const host of ['100.128.0.1', '172.32.0.1', '224.0.0.1', '[2001:db8::1]', '[::ffff:8.8.8.8]']) {
    await assertPublicUrl(`https://${host}/`);
  }
  const check = () => assertPublicUrl('https://a.example/');
  await expect(check()).rejects.toThrow('DNS lookup failed for a.example: ENOTFOUND');
  lookup.mockResolvedValue([]);
  await expect(check()).rejects.toThrow('DNS returned no addresses for a.example');
  for (const [address, reason] of [
    ['10.0.0.1', 'RFC1918 private'],
    ['::ffff:127.0.0.1', 'IPv4-mapped (loopback)'],
    ['fe80::1%eth0', 'IPv6 link-local'],
  ]) {
    // The public address comes first, so a check of the first answer alone would let the name
    // through.
    lookup.mockResolvedValue(answers('203.0.113.5', address!));
    await expect(check()).rejects.toThrow(`Refused: a.example resolved to ${address} (${reason})`);
  }
});

test('the connection goes to the addresses that were checked, whatever the name resolves to next', async () => {
  const hosts: unknown[] = [];
  const server = createServer(({ headers }, response) => {
    hosts.push(headers.host);
    response.end('local');
  });
  await once(server.listen(0, '127.0.0.1'), 'listening');
  onTestFinished(() => server.close().closeAllConnections());
  const { port } = server.address() as AddressInfo;

  // A multicast address counts as public, and a connection to it fails without leaving the machine.
  vi.spyOn(network, 'lookup').mockResolvedValueOnce(answers('224.0.0.1')).mockResolvedValue(answers('127.0.0.1'));
  await expect(safeFetch(`http://localhost:${port}/`)).rejects.toThrow('fetch failed');
  expect(hosts).toEqual([]);

  // Names under .invalid never resolve, so the reply can only come through the addresses passed
  // in, the second after the first has failed. It calls network.fetch directly because
  // assertPublicUrl would refuse 127.0.0.1.
  const response = await network.fetch(`http://pinned.invalid:${port}/`, {}, answers('224.0.0.1', '127.0.0.1'));
  expect(await readCappedBody(response, 100)).toBe('local');
  // The Host header still carries the name, not the address used for the connection.
  expect(hosts).toEqual([`pinned.invalid:${port}`]);
  await expect.poll(() => new Promise((resolve) => server.getConnections((_, count) => resolve(count)))).toBe(0);
});

describe('redirects', () => {
  const internet = useInternet();

  test('a redirect repeats the request at the new address, and its endless body is hung up on', async () => {
    let hungUp: Promise<unknown> | undefined;
    // The handler never ends its response, so the close event comes only when the client cancels
    // the body.
    internet.serve('https://a.example/x/from', (response) => {
      hungUp = once(response, 'close');
      response.writeHead(303, { location: 'to' }).write('…');
    });
    internet.serve('https://a.example/x/to', status(302));
    const response = await safeFetch('https://a.example/x/from', { method: 'POST', body: 'q=1' });
    // A 302 without a location is returned to the caller as it is.
    expect(response.status).toBe(302);
    expect(internet.requests[1]).toMatchObject({ method: 'POST', body: Buffer.from('q=1') });
    await hungUp;
  });

  test('a redirect may name its target without escapes', async () => {
    // Sends the UTF-8 bytes of é, c3 and a9, as one character each, the way they arrive in a
    // header.
    internet.serve('https://a.example/from', redirect(Buffer.from('/café').toString('latin1')));
    await safeFetch('https://a.example/from');
    expect(internet.requests[1]!.url).toBe('https://a.example/caf%c3%a9');
  });

  test.each([
    ['http://127.0.0.1:8081/', 'Refused: 127.0.0.1 is loopback'],
    ['file:///etc/passwd', 'Refused URL scheme file:'],
    ['http://', 'Invalid redirect target from http://127.0.0.1:8080/: http://'],
  ])('a trusted origin cannot redirect to %s', async (location, message) => {
    // The first target differs from this origin only in its port, which is enough to lose the
    // exemption.
    const trustedOrigin = 'http://127.0.0.1:8080';
    internet.serve(trustedOrigin, redirect(location));
    await expect(safeFetch(trustedOrigin, { trustedOrigin })).rejects.toThrow(message);
    expect(internet.requests).toHaveLength(1);
  });
});
