import { type ChildProcessWithoutNullStreams, spawn } from 'node:child_process';
import { once } from 'node:events';
import { existsSync } from 'node:fs';
import { join, resolve } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { bundleForNode } from '../../scripts/bundle.js';
import { buildOnce } from '../../scripts/test-builds.js';
import { REPOSITORY } from './fakes/desktop';
import { tempFolder, writeFiles } from './temp';

const ADDRESS_LINE = /^Open (\S+) in a browser on this machine\.$/gm;
/** Generous, so that only a program that will never print runs into it. */
const PRINT_LIMIT_MS = 90_000;
/** Tests stay out of the developer's own keyring; `startKeyring` gives them another. */
export const NO_KEYRING = { DBUS_SESSION_BUS_ADDRESS: 'unix:path=/nonexistent' };

/** The program adds the REPL server to every list that lacks it, so it stands here switched off. */
const NO_MCP_SERVERS = [
  { id: 'node-repl', name: 'Node REPL', transport: 'stdio', command: 'node', auth: 'none', enabled: false },
];

/** The default MCP servers download a package and call Google. A test that wants servers writes the list itself. */
export function keepDefaultMcpServersOut(userData: string): void {
  if (existsSync(join(userData, 'mcp-servers.json'))) return;
  writeFiles(userData, { 'mcp-servers.json': JSON.stringify(NO_MCP_SERVERS) });
}

export interface BackEndOptions {
  userData?: string;
  /** Laid over this process's environment; undefined removes a variable. */
  env?: NodeJS.ProcessEnv;
  /** What runs in place of the built program: TypeScript, or a bundle. A relative path counts from the repository. */
  entry?: string;
  /** A fresh folder by default, since it is the workspace until one is chosen. */
  cwd?: string;
  /** Gives `child` a channel for messages to and from the entry. */
  ipc?: boolean;
}

export type BackEnd = Awaited<ReturnType<typeof startBackEnd>>;

/** The built program as a process, in the address mode unless `env` says otherwise. */
export async function startBackEnd(options: BackEndOptions = {}) {
  const { userData = tempFolder(), cwd = tempFolder(), env, entry = 'dist/main.js', ipc } = options;
  const source = resolve(REPOSITORY, entry);
  const script = source.endsWith('.js') ? source : await bundled(source);

  keepDefaultMcpServersOut(userData);
  const startedAt = Date.now();
  const child = spawn(process.execPath, [script], {
    cwd,
    env: { ...process.env, ...NO_KEYRING, OSKAVEL_USER_DATA: userData, OSKAVEL_NO_WINDOW: '1', ...env },
    stdio: ipc ? ['pipe', 'pipe', 'pipe', 'ipc'] : 'pipe',
  }) as ChildProcessWithoutNullStreams;
  let output = '';
  let addressesTaken = 0;
  for (const stream of [child.stdout, child.stderr]) {
    stream.setEncoding('utf8').on('data', (text) => {
      output += text;
    });
  }
  let running = true;
  /** The exit status, or null after a kill. */
  const exited = once(child, 'close').then(([status]): number | null => {
    running = false;
    return status;
  });
  const signal = (name: NodeJS.Signals) => {
    child.kill(name);
    return exited;
  };

  /** Waits until a global pattern matches the output `skip` + 1 times, and answers the last match's first group. */
  async function printed(pattern: RegExp, skip = 0): Promise<string> {
    for (const start = performance.now(); performance.now() - start < PRINT_LIMIT_MS; await sleep(5)) {
      const match = [...output.matchAll(pattern)][skip];
      if (match) return match[1] ?? match[0];
      if (!running) throw new Error(`The program ended without printing ${pattern}:\n${output}`);
    }
    throw new Error(`The program did not print ${pattern} within ${PRINT_LIMIT_MS / 1000} s:\n${output}`);
  }

  return {
    userData,
    startedAt,
    child,
    pid: child.pid!,
    stdin: child.stdin,
    exited,
    /** Everything printed so far, on both streams. */
    output: () => output,
    printed,
    /** Waits for a printed address that was not handed out yet. */
    nextAddress: () => printed(ADDRESS_LINE, addressesTaken++),
    /** Ctrl+C. Answers the exit status. */
    stop: () => signal('SIGINT'),
    kill: () => signal('SIGKILL'),
  };
}

async function bundled(source: string): Promise<string> {
  const bundleInto = (folder: string) =>
    bundleForNode({ entryPoints: [source], outfile: join(folder, 'main.js'), sourcemap: false });
  return join(await buildOnce(source, bundleInto), 'main.js');
}
