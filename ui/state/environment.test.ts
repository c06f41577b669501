/*
 * Runs the environment hook in a page against a real folder that becomes a git repository midway.
 * Each step changes the folder or the bridge, then polls the printed JSON until it matches.
 */
import { execFileSync } from 'node:child_process';
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { review } from '#bridge';
import { useView } from '#tests/view';

const view = useView<typeof import('./environment.test-page')>({
  page: new URL('./environment.test-page.tsx', import.meta.url),
});
const shows = (expected: object) =>
  expect.poll(async () => JSON.parse(await view.page.locator('output').innerText())).toMatchObject(expected);

test('the environment follows its folder, and stays usable during a refresh but not after a move', async () => {
  const cwd = view.workspace;
  await view.open();
  await shows({ snapshot: { cwd, branch: null }, error: expect.stringContaining('not a git'), statusReady: false });

  execFileSync('git', ['init', '--quiet', '--initial-branch=trunk'], { cwd });
  writeFileSync(join(cwd, 'new.txt'), 'x');
  await view.push(review.onChanged, { cwd });
  // Zero additions, because an untracked file has index status "?" and the line summary is not
  // requested for it.
  await shows({ snapshot: { branch: 'trunk', hasChanges: true, additions: 0 }, changedFileCount: 1, error: null });
  execFileSync('git', ['add', 'new.txt'], { cwd });
  await shows({ snapshot: { additions: 1 } });

  // This status never settles, so the refresh stays open with the earlier status still ready.
  view.answer(review.status, () => new Promise(() => {}));
  await view.push(review.onChanged, { cwd });
  await shows({ loading: true, statusReady: true });
  await view.inPage(({ useUiStore }) => useUiStore.getState().refreshWorkspaceContext());
  // The emptied snapshot stays visible because the reading after the reset hangs too.
  await shows({ snapshot: { cwd: '' }, changedFileCount: 0, statusReady: false });
});
