import type { ChildProcess } from 'node:child_process';
import { expect } from 'vitest';
import { startSessionBus, stopDaemon } from './session-bus';

const LOGIN_KEYRING = '/org/freedesktop/secrets/collection/login';

/**
 * A real, unlocked gnome-keyring on a session bus of its own, until the test ends.
 * A program that is started with `env` keeps its key there.
 */
export async function startKeyring() {
  const { env, bus, startDaemon, ask } = await startSessionBus();

  const askKeyring = (method: string, argument: string) =>
    ask('org.freedesktop.secrets', '/org/freedesktop/secrets', `org.freedesktop.Secret.Service.${method}`, argument);

  async function logIn(): Promise<ChildProcess> {
    const args = ['--foreground', '--unlock', '--components=secrets'];
    const daemon = await startDaemon('gnome-keyring-daemon', args, 'login password');
    await expect.poll(() => askKeyring('ReadAlias', 'string:default')).toContain(LOGIN_KEYRING);
    return daemon;
  }

  let keyring = await logIn();

  return {
    env,
    lock: () => askKeyring('Lock', `array:objpath:${LOGIN_KEYRING}`),
    /** As after a reboot: unlocked, and holding only what was written to disk. */
    async restart() {
      await stopDaemon(keyring);
      keyring = await logIn();
    },
    /** The bus stays mute until the returned function is called. */
    freeze() {
      bus.kill('SIGSTOP');
      return () => bus.kill('SIGCONT');
    },
  };
}
