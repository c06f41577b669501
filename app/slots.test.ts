import { readdirSync } from 'node:fs';
import { expect, test } from 'vitest';
import { isRecord } from '#services/base';
import { fillSlots } from './slots';

test('every slot is filled', async () => {
  const domains = readdirSync('services');
  const exported = await Promise.all(domains.map((domain) => import(`../services/${domain}/index.ts`)));
  fillSlots();

  const empty = exported
    .flatMap(Object.values)
    .flatMap((value) => (isRecord(value) && value.filled === false ? [value.name] : []));
  expect(empty).toEqual([]);
});
