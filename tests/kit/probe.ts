import { randomUUID } from 'node:crypto';
import type { AppWindow, Desktop } from '#platform';
import type { Network } from '#services/web';
import type { BackEnd } from './back-end';

/** The `entry` of a program that can be probed. */
export const PROBED = 'tests/program/entries/probed.ts';

export interface Probed extends Desktop {
  main(): AppWindow;
  webNetwork: Network;
  registered: string[];
  /** For whatever one probe wants a later one to find. */
  notes: unknown[];
}

/** Runs `work` inside the back end, on its real desktop. Like a function for `page.evaluate`, it can capture nothing. */
export async function probe<Result, Argument = undefined>(
  backEnd: BackEnd,
  work: (desktop: Probed, argument: Argument) => Result,
  argument?: Argument,
): Promise<Awaited<Result>> {
  const id = randomUUID();
  backEnd.stdin.write(`${JSON.stringify({ id, source: String(work), argument })}\n`);
  const { result, error } = JSON.parse(await backEnd.printed(new RegExp(`${id} (.*)\\n`, 'g')));
  if (error) throw new Error(error);
  return result;
}
