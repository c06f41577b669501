/*
 * Runs the database code as a bundle in real child processes, which shows what one test process
 * cannot: opening races and loading the vector extension from bundled code. The bundle is built
 * once, and each test then sends jobs to forked children and compares their answers.
 */
import { type ChildProcess, fork } from 'node:child_process';
import { once } from 'node:events';
import { beforeAll, expect, onTestFinished, test } from 'vitest';
import { tempFolder } from '#tests/temp';
import { bundleForNode } from '../../../scripts/bundle.js';
import type { Job } from '../../../tests/children/query-database';

const BUNDLE = 'dist/test/query-database.js';

beforeAll(async () => {
  await bundleForNode({ entryPoints: ['tests/children/query-database.ts'], outfile: BUNDLE });
});

function startProcess(): ChildProcess {
  // Advanced serialization carries the bigint and Float32Array parameters below, which JSON
  // cannot. The empty execArgv keeps the test runner's Node flags from the child.
  const child = fork(BUNDLE, { serialization: 'advanced', execArgv: [], stdio: ['ignore', 'ignore', 'ignore', 'ipc'] });
  onTestFinished(() => void child.kill());
  return child;
}

async function ask(child: ChildProcess, job: Job): Promise<unknown> {
  child.send(job);
  // Takes the next message as the answer, so a child may have only one job open at a time.
  const [answer] = await once(child, 'message');
  return answer;
}

test('two processes that open one unmigrated file at the same moment both succeed', async () => {
  const pair = [startProcess(), startProcess()];
  // A race depends on timing, so it is tried twenty times. The children stay alive between rounds,
  // and each round has a new folder.
  for (let round = 0; round < 20; round++) {
    const job: Job = { userData: tempFolder(), statements: [['PRAGMA user_version']] };
    const answers = await Promise.all(pair.map((child) => ask(child, job)));
    expect(answers).toEqual([[{ user_version: 34 }], [{ user_version: 34 }]]);
  }
});

test('bundled code finds the vector extension, stores vectors and searches them', async () => {
  // All 384 elements are equal, so the query filled with 0.9 lies nearer to row 2, filled with 1,
  // than to row 1, filled with 0.
  const vector = (value: number) => new Float32Array(384).fill(value);
  const insert = 'INSERT INTO rag_chunk_vec (chunk_rowid, embedding) VALUES (?, ?)';
  const nearest = await ask(startProcess(), {
    userData: tempFolder(),
    statements: [
      [insert, 1n, vector(0)],
      [insert, 2n, vector(1)],
      ['SELECT chunk_rowid FROM rag_chunk_vec WHERE embedding MATCH ? AND k = 1', vector(0.9)],
    ],
  });
  expect(nearest).toEqual([{ chunk_rowid: 2 }]);
});
