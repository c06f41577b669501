import { join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { put } from '#tests/commands';
import { tempFolder } from '#tests/temp';
import { loadWorkspaceDependenciesTool } from './dependency-probe';

/** The summary on a host whose PATH holds only these scripts. */
async function probeWith(scripts: Record<string, string>) {
  const folder = tempFolder();
  for (const [name, script] of Object.entries(scripts)) put(join(folder, name), `#!/bin/sh\n${script}`);
  vi.stubEnv('PATH', folder);
  return { folder, ...JSON.parse((await loadWorkspaceDependenciesTool.handler({}, {})) as string) };
}

test.each([
  ['the first candidate wins', 'echo Python 3', { path: 'python3', version: 'Python 3' }],
  ['standard error is no version', 'echo Python 3 >&2', { path: 'python3', version: '' }],
  ['one that fails is skipped', 'exit 1', { path: 'python', version: 'Python 2' }],
  ['one that hangs is skipped', "trap '' TERM; exec /bin/sleep 600", { path: 'python', version: 'Python 2' }],
])('%s', async (_, python3, python) => {
  expect(await probeWith({ python3, python: 'echo Python 2' })).toMatchObject({ python, notes: [expect.any(String)] });
});

test('a host without Python is told so', async () => {
  expect(await probeWith({ node: '' })).toMatchObject({
    node: { path: process.execPath, version: process.version },
    python: null,
    helpers: [],
    notes: [expect.stringContaining('no bundled helpers yet'), expect.stringContaining('python not found on PATH')],
  });
});

test('a packaged program names the node on the PATH', async () => {
  const { execPath } = process;
  onTestFinished(() => void Object.assign(process, { execPath }));
  process.execPath = '/opt/oskavel/oskavel';
  const { node, folder } = await probeWith({ node: '' });
  expect(node.path).toBe(join(folder, 'node'));
});
