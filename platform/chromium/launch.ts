import { spawn } from 'node:child_process';
import type { Readable, Writable } from 'node:stream';
import { findBrowser } from '../find-browser.js';
import { connectPipe, ignoreFailure, type Pipe } from './pipe';
import { prepareProfile } from './profile';

const CLOSE_TIMEOUT_MS = 3000;

/** Of several flags that name features to disable, only the last counts: it must repeat these. */
export const DISABLED_FEATURES = ['Translate', 'MediaRouter', 'AutofillServerCommunication', 'OptimizationHints'];

const FLAGS = [
  '--no-first-run',
  '--no-default-browser-check',
  '--disable-sync',
  '--disable-extensions',
  '--disable-background-networking',
  '--disable-component-update',
  `--disable-features=${DISABLED_FEATURES}`,
  // The profile keeps no passwords, so the browser has no reason to ask for the user's keyring.
  '--password-store=basic',
  '--use-mock-keychain',
];

export interface BrowserProcess {
  pipe: Pipe;
  ended: Promise<void>;
  /** Runs the browser again with these flags; it hands them to the running one and ends. */
  join(flags: string[]): void;
  /** Lets the browser write its local storage first, and kills one that takes too long. */
  close(): Promise<void>;
}

/** Starts the user's browser on a profile of ours. Throws when there is none, or when it may not run. */
export function launchBrowser(profile: string, flags: string[], mayNotify?: string): BrowserProcess {
  const executable = findBrowser();
  if (!executable) throw new Error('no Chrome, Chromium, Edge or Brave was found (OSKAVEL_BROWSER names one)');
  const common = [`--user-data-dir=${profile}`, ...FLAGS, ...sandboxFlags()];
  prepareProfile(profile, mayNotify);

  const child = spawn(executable, [...common, '--remote-debugging-pipe', ...flags], {
    stdio: ['ignore', 'ignore', 'ignore', 'pipe', 'pipe'],
    // Ctrl+C in the terminal must reach us alone, so that we end the browser in order.
    detached: true,
  });
  const pipe = connectPipe(child.stdio[3] as Writable, child.stdio[4] as Readable);
  const ended = new Promise<void>((resolve) => child.on('exit', () => resolve()).on('error', () => resolve()));

  // With nobody to join, another run would become a browser that we have no hold on.
  const joining = new AbortController();
  void ended.then(() => joining.abort());

  return {
    pipe,
    ended,
    join(more) {
      const { signal } = joining;
      if (signal.aborted) return;
      const messenger = spawn(executable, [...common, ...more], { stdio: 'ignore', signal, killSignal: 'SIGKILL' });
      messenger.on(
        'error',
        (error) => signal.aborted || console.error('[main] Cannot run the browser:', error.message),
      );
    },
    async close() {
      joining.abort();
      ignoreFailure(pipe.send('Browser.close'));
      const timer = setTimeout(() => child.kill('SIGKILL'), CLOSE_TIMEOUT_MS);
      await ended;
      clearTimeout(timer);
    },
  };
}

function sandboxFlags(): string[] {
  if (process.getuid?.() !== 0) return [];
  if (process.env.OSKAVEL_NO_SANDBOX !== '1') {
    throw new Error('as root the browser runs only without its sandbox (OSKAVEL_NO_SANDBOX=1 allows that)');
  }
  // The second flag keeps the warning bar about the first away.
  return ['--no-sandbox', '--test-type'];
}
