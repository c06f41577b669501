import { readdirSync } from 'node:fs';
import { expect, test } from 'vitest';
import { isRecord } from '#services/base';
import { fillSlots } from './slots';

/** The slots that wait for a domain that is not built yet, and that domain. */
const AWAITED_OWNERS: Record<string, string> = {
  goalLoopTransitionHandler: 'loops',
  mcpTools: 'extensions',
};

test('every slot whose owner exists is filled', async () => {
  const domains = readdirSync('services');
  const exported = await Promise.all(domains.map((domain) => import(`../services/${domain}/index.ts`)));
  fillSlots();

  const empty = exported
    .flatMap(Object.values)
    .flatMap((value) => (isRecord(value) && value.filled === false ? [value.name] : []));
  const awaited = Object.keys(AWAITED_OWNERS).filter((name) => !domains.includes(AWAITED_OWNERS[name]!));
  expect(empty.sort()).toEqual(awaited.sort());
});
