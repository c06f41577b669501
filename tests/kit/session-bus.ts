/*
 * Runs a private D-Bus daemon out of a temporary folder and lets a test start further programs on
 * that bus or query it through `dbus-send`. All of them get one small environment instead of the
 * caller's own, and each daemon is killed when the test ends.
 */
import { type ChildProcess, execFile, spawn } from 'node:child_process';
import { once } from 'node:events';
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { promisify } from 'node:util';
import { expect, onTestFinished } from 'vitest';
import { tempFolder } from './temp';

/** A bus that starts no service by itself, so no unlock dialog can appear. */
const BUS_CONFIG = `<busconfig>
  <listen>unix:tmpdir=/tmp</listen>
  <policy context="default"><allow send_destination="*"/><allow receive_sender="*"/><allow own="*"/></policy>
</busconfig>`;

/** A session bus of its own, until the test ends. A program that is started with `env` uses it. */
export async function startSessionBus(display?: string) {
  const home = tempFolder();
  const env = { DBUS_SESSION_BUS_ADDRESS: `unix:path=${join(home, 'bus')}` };
  const options = { env: { PATH: process.env.PATH, HOME: home, XDG_RUNTIME_DIR: home, DISPLAY: display, ...env } };

  async function startDaemon(command: string, args: string[], input?: string): Promise<ChildProcess> {
    // An empty `input` counts as none, so stdin is then ignored.
    const daemon = spawn(command, args, { ...options, stdio: [input ? 'pipe' : 'ignore', 'ignore', 'ignore'] });
    // Rejects if the command cannot be started, before any cleanup is registered.
    await once(daemon, 'spawn');
    onTestFinished(() => stopDaemon(daemon));
    // Closing stdin gives a daemon that reads to the end of its input that end.
    daemon.stdin?.end(input);
    return daemon;
  }

  async function ask(service: string, path: string, ...call: string[]): Promise<string> {
    const args = ['--session', '--print-reply', `--dest=${service}`, path, ...call];
    return (await promisify(execFile)('dbus-send', args, options)).stdout;
  }

  const config = join(home, 'bus.conf');
  writeFileSync(config, BUS_CONFIG);
  const args = [`--config-file=${config}`, `--address=${env.DBUS_SESSION_BUS_ADDRESS}`];
  const bus = await startDaemon('dbus-daemon', args);
  // A spawned process may not listen yet; `dbus-send` fails until it does, and the poll tries
  // again.
  await expect.poll(() => ask('org.freedesktop.DBus', '/', 'org.freedesktop.DBus.GetId')).toContain('string');
  return { env, bus, startDaemon, ask };
}

export async function stopDaemon(daemon: ChildProcess): Promise<void> {
  // For a process that has already exited `kill` answers false, and waiting for another `exit`
  // would hang. So a second call does no harm.
  if (daemon.kill('SIGKILL')) await once(daemon, 'exit');
}
