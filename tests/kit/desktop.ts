import { beforeEach } from 'vitest';
import type { IpcResult, PushedEvent, Request } from '#bridge';
import { installDesktop } from '#platform';
import { callThrough } from './ask';
import { createFakeDesktop } from './fakes/desktop';
import { tempFolder } from './temp';

export type TestDesktop = ReturnType<typeof createTestDesktop>;

/** Gives every test of the file a fresh fake desktop with a main window and an empty user-data folder. */
export function useDesktop(): TestDesktop {
  const current = {} as TestDesktop;
  beforeEach(() => installDesktop(Object.assign(current, createTestDesktop())));
  return current;
}

function createTestDesktop() {
  const userData = tempFolder();
  const fake = createFakeDesktop(userData);
  fake.windows.create({ bridge: true, width: 1280, height: 800 });

  /** Sends a request as the interface would. */
  async function ask<Args extends unknown[], Data>(request: Request<Args, Data>, ...args: Args) {
    const answer = await fake.requests.dispatch(request.channel, structuredClone(request.pack(...args)));
    return JSON.parse(JSON.stringify(answer)) as IpcResult<Data>;
  }

  return {
    ...fake,
    userData,
    ask,
    /** The data of a request that must succeed; a failure is thrown. */
    call: callThrough(ask),
    /** The payloads pushed on this event so far. */
    received<Payload>(event: PushedEvent<Payload>): Payload[] {
      return fake.pushed.filter(({ channel }) => channel === event.channel).map(({ payload }) => payload as Payload);
    },
  };
}
