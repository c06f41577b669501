/*
 * Tests the secret storage against a keyring started for the purpose. The storage finds it through
 * the bus address in the environment, so each test sets that address before it creates the
 * secrets. Both steps have helpers, and a test skips the second where the storage is meant to be
 * unavailable at first.
 */
import { expect, test, vi } from 'vitest';
import { startKeyring } from '#tests/keyring';
import { createSecrets } from './secrets';

async function useKeyring() {
  const keyring = await startKeyring();
  vi.stubEnv('DBUS_SESSION_BUS_ADDRESS', keyring.env.DBUS_SESSION_BUS_ADDRESS);
  return keyring;
}

async function startedSecrets() {
  const secrets = createSecrets();
  // Asks repeatedly, since the first refresh may still answer false.
  await expect.poll(secrets.refresh).toBe(true);
  return secrets;
}

test('the key outlasts a reboot, and a locked keyring is not taken for an empty one', async () => {
  const keyring = await useKeyring();
  const sealed = (await startedSecrets()).encrypt('sk-ключ-🔑');
  expect(sealed.includes('sk-')).toBe(false);

  await keyring.lock();
  const later = createSecrets();
  expect(await later.refresh()).toBe(false);
  expect(() => later.decrypt(sealed)).toThrow('secret storage is unavailable');

  await keyring.restart();
  // The same object that was refused while the keyring was locked must recover and read the old
  // data.
  await expect.poll(later.refresh).toBe(true);
  expect(later.decrypt(sealed)).toBe('sk-ключ-🔑');
});

test("altered, cut and another user's data are refused", async () => {
  await useKeyring();
  const foreign = (await startedSecrets()).encrypt('text');
  // Points the environment at a second keyring, so `foreign` was sealed with a key that this one
  // lacks.
  await useKeyring();
  const secrets = await startedSecrets();
  const sealed = secrets.encrypt('text');
  expect(secrets.encrypt('text')).not.toEqual(sealed);
  // Flips the lowest bit of the last byte and leaves the length as it was.
  const altered = Buffer.from(sealed.map((byte, index) => (index === sealed.length - 1 ? byte ^ 1 : byte)));
  for (const data of [foreign, altered, secrets.encrypt('').subarray(0, 16)]) {
    expect(() => secrets.decrypt(data)).toThrow();
  }
});

test('a store that does not answer holds up nobody, and its late answer counts', async () => {
  const thaw = (await useKeyring()).freeze();
  const secrets = createSecrets();
  expect(await secrets.refresh()).toBe(false);
  thaw();
  // Polls `available` rather than `refresh`, to show that the first request's answer is taken up
  // without a new one.
  await expect.poll(secrets.available).toBe(true);
});

test('without a Secret Service nothing is encrypted with a key that a reboot would lose', async () => {
  vi.stubEnv('DBUS_SESSION_BUS_ADDRESS', 'unix:path=/nonexistent');
  const secrets = createSecrets();
  expect(await secrets.refresh()).toBe(false);
  expect(() => secrets.encrypt('text')).toThrow('secret storage is unavailable');
});
