import { existsSync, readdirSync } from 'node:fs';
import { expect, test } from 'vitest';
import { isRecord } from '#services/base';
import { fillSlots } from './slots';

/** The slots that wait for an owner that is not built yet, and its folder in services/. */
const AWAITED_OWNERS: Record<string, string> = {
  goalLoopTransitionHandler: 'loops',
};

test('every slot whose owner exists is filled', async () => {
  const domains = readdirSync('services');
  const exported = await Promise.all(domains.map((domain) => import(`../services/${domain}/index.ts`)));
  fillSlots();

  const empty = exported
    .flatMap(Object.values)
    .flatMap((value) => (isRecord(value) && value.filled === false ? [value.name] : []));
  const awaited = Object.keys(AWAITED_OWNERS).filter((name) => !existsSync(`services/${AWAITED_OWNERS[name]}`));
  expect(empty.sort()).toEqual(awaited.sort());
});
