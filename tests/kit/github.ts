import { afterAll, beforeEach, vi } from 'vitest';
import { startFakeGitHub } from './fakes/github/server';
import { PLAIN_GIT } from './git';

export type { FakePull, FakeRepository } from './fakes/github/repository';
export { CLIENT, TOKEN } from './fakes/github/server';

/**
 * A GitHub on a loopback port for all tests of the file, emptied before each. Code in the test's own process talks to
 * it at once, the built program when it is given `env`. Storing `TOKEN` signs in:
 *
 *   const hub = await useGitHub();
 *   const view = useView({ env: hub.env });
 *   await view.inBackEnd(({ settings }, token) => settings.setKey('github-access-token', token, { allowPlaintext: true }), TOKEN);
 *   const pull = hub.addRepository('octo/app').addPull({ title: 'Fix' });
 *
 * The `git` of `createRepository` blocks the process that serves it: let that one use `repository.folder()`.
 */
export async function useGitHub() {
  const hub = await startFakeGitHub();
  const env = { ...PLAIN_GIT, ...hub.env, no_proxy: '127.0.0.1' };
  beforeEach(() => {
    hub.reset();
    for (const [name, value] of Object.entries(env)) vi.stubEnv(name, value);
  });
  afterAll(hub.close);
  return { ...hub, env };
}
