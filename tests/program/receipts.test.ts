// Checks run by the model in the real program, and what the receipts say about them afterwards.

import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { afterAction, conversation, type Fields, harnessRecs, permissions } from '#bridge';
import { createRepository, PLAIN_GIT } from '#tests/git';
import { useView } from '#tests/view';

/**
 * npm's update notifier is switched off, so the npm runs that the checks start do not look for a
 * newer npm.
 */
const view = useView({
  page: new URL('./turns.test-page.tsx', import.meta.url),
  env: { ...PLAIN_GIT, npm_config_update_notifier: 'false' },
});

test('every check leaves a receipt, a repeated failure is counted, and a new file makes the proof stale', async () => {
  // Each script stands for one outcome: test passes and lint ends with code 3. The other two must
  // be left out, since format would create a file and test:watch would never end.
  const scripts = { test: 'true', lint: 'exit 3', format: 'touch formatted', 'test:watch': 'tail -f package.json' };
  // The long script makes the report larger than a result that would be spilled.
  const manifest = JSON.stringify({ scripts: { ...scripts, start: 'x'.repeat(12_000) } });
  const { root, write } = createRepository({ 'package.json': manifest });
  await view.open();
  await view.inBackEnd(({ settings }, root) => settings.setActiveWorkspace(root), root);
  await view.call(permissions.setGlobalPolicy, 'verify_workspace', 'allow');
  const { model } = view.provider;
  const conversationId = (await view.call(conversation.create, model)).id;

  // Scripts one tool call and the answer that closes the turn. The last message of the last
  // request to the model is then the tool's result, which is parsed as JSON.
  async function use(call: string, args: Fields = {}) {
    view.provider.script({ call, args }, 'Done');
    await view.page.evaluate((request) => window.api.chat.send(request), { conversationId, model, content: 'Go' });
    return JSON.parse(String(view.provider.chats.at(-1)!.messages.at(-1)!.content));
  }

  expect(await use('verify_workspace')).toMatchObject({ status: 'failed', results: [{ ok: true }, { exitCode: 3 }] });
  const { proof, counts } = await view.call(afterAction.get, conversationId);
  expect(proof.receipts.map(({ command, status }) => `${command}: ${status}`)).toEqual([
    'npm run lint: failed',
    'npm test: passed',
    'npm run test:watch: skipped',
    'npm run format: skipped',
  ]);
  expect(counts.toolErrors).toBe(1);
  // The file would exist if the format script had been run, so this proves that its skipped
  // receipt is true.
  expect(existsSync(join(root, 'formatted'))).toBe(false);

  // The same lint failure must raise the count of the existing row to 2 and add no second row.
  await use('verify_workspace');
  const ledger = await view.inBackEnd(({ db }) =>
    db.getDb().prepare('SELECT command, count FROM failure_ledger').all(),
  );
  expect(ledger).toEqual([{ command: 'npm run lint', count: 2 }]);
  expect(await view.call(harnessRecs.list, conversationId)).toMatchObject([{ kind: 'repeated_skip' }]);

  const context = async () => (await use('workspace_context', { cap_bytes: 32_768 })).proof;
  // The file appears after npm test has passed, so the passing receipt no longer covers what is on
  // disk.
  write({ 'new.ts': 'broken' });
  expect(await context()).toMatchObject({
    staleGreenWarnings: [expect.stringContaining('predates the current dirty diff')],
    lastFailedReceipts: [{ command: 'npm run lint', exitCode: 3 }],
  });
  // Only npm test runs again. Its new pass is later than the file, which is enough to clear the
  // warning.
  await use('verify_workspace', { commands: ['npm test'] });
  expect((await context()).staleGreenWarnings).toEqual([]);
});
