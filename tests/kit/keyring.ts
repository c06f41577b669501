import { type ChildProcess, execFile, spawn } from 'node:child_process';
import { once } from 'node:events';
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { promisify } from 'node:util';
import { expect, onTestFinished } from 'vitest';
import { tempFolder } from './temp';

const LOGIN_KEYRING = '/org/freedesktop/secrets/collection/login';

/** A bus that starts no service by itself, so no unlock dialog can appear. */
const BUS_CONFIG = `<busconfig>
  <listen>unix:tmpdir=/tmp</listen>
  <policy context="default"><allow send_destination="*"/><allow receive_sender="*"/><allow own="*"/></policy>
</busconfig>`;

/**
 * A real, unlocked gnome-keyring on a session bus of its own, until the test ends.
 * A program that is started with `env` keeps its key there.
 */
export async function startKeyring() {
  const home = tempFolder();
  const env = { DBUS_SESSION_BUS_ADDRESS: `unix:path=${join(home, 'bus')}` };
  const options = { env: { PATH: process.env.PATH, HOME: home, XDG_RUNTIME_DIR: home, ...env } };

  async function startDaemon(command: string, args: string[], input?: string): Promise<ChildProcess> {
    const daemon = spawn(command, args, { ...options, stdio: [input ? 'pipe' : 'ignore', 'ignore', 'ignore'] });
    await once(daemon, 'spawn');
    onTestFinished(() => stop(daemon));
    daemon.stdin?.end(input);
    return daemon;
  }

  async function ask(service: string, path: string, ...call: string[]): Promise<string> {
    const args = ['--session', '--print-reply', `--dest=${service}`, path, ...call];
    return (await promisify(execFile)('dbus-send', args, options)).stdout;
  }

  const askKeyring = (method: string, argument: string) =>
    ask('org.freedesktop.secrets', '/org/freedesktop/secrets', `org.freedesktop.Secret.Service.${method}`, argument);

  async function logIn(): Promise<ChildProcess> {
    const args = ['--foreground', '--unlock', '--components=secrets'];
    const daemon = await startDaemon('gnome-keyring-daemon', args, 'login password');
    await expect.poll(() => askKeyring('ReadAlias', 'string:default')).toContain(LOGIN_KEYRING);
    return daemon;
  }

  const config = join(home, 'bus.conf');
  writeFileSync(config, BUS_CONFIG);
  const bus = await startDaemon('dbus-daemon', [
    `--config-file=${config}`,
    `--address=${env.DBUS_SESSION_BUS_ADDRESS}`,
  ]);
  await expect.poll(() => ask('org.freedesktop.DBus', '/', 'org.freedesktop.DBus.GetId')).toContain('string');
  let keyring = await logIn();

  return {
    env,
    lock: () => askKeyring('Lock', `array:objpath:${LOGIN_KEYRING}`),
    /** As after a reboot: unlocked, and holding only what was written to disk. */
    async restart() {
      await stop(keyring);
      keyring = await logIn();
    },
    /** The bus stays mute until the returned function is called. */
    freeze() {
      bus.kill('SIGSTOP');
      return () => bus.kill('SIGCONT');
    },
  };
}

async function stop(daemon: ChildProcess): Promise<void> {
  if (daemon.kill('SIGKILL')) await once(daemon, 'exit');
}
