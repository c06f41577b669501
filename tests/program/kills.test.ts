// Kills the program at random moments of its work, and looks at what the next start makes of what is left.
// KILL_SEED repeats the moments of an earlier run, and KILLS is their number.

import { createHash, randomInt } from 'node:crypto';
import { existsSync, readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { expect, onTestFinished, test } from 'vitest';
import {
  browser,
  chat,
  conversation,
  DEFAULT_EMBEDDER_ID,
  loops,
  permissions,
  persistence,
  rag,
  shellBg,
  terminal,
} from '#bridge';
import { getDb } from '#services/db';
import { patchSettings } from '#services/settings';
import { isAlive, separateFolders } from '#tests/commands';
import { useDatabase } from '#tests/database';
import { notesOf } from '#tests/library';
import { localServer, writeServerList } from '#tests/mcp';
import { drive, launchHeadless, openPage } from '#tests/program';
import { type Chat, useProvider } from '#tests/provider';
import { launchBackEnd } from '#tests/running';
import { installTinyModel } from '#tests/tiny-model';
import type { FixedReply } from '../provider/script';

const KILLS = Number(process.env.KILLS ?? 5);
const SEED = process.env.KILL_SEED ?? String(randomInt(1_000_000));
const LONGEST_WORK_MS = 2500;
const [USER_TASKS, LOOP_TASK] = [['Alpha', 'Beta', 'Gamma'], 'Delta'];
/** Outlives the shell that starts it. */
const SERVER = 'tail -f /dev/null & echo started';

const desktop = useDatabase();
const provider = useProvider();
let marks: number;
/** The marks in the last request of each task. What a model has read must be stored. */
let read: Map<string, string[]>;

test('after a kill at any moment nothing runs on, nothing is lost, and every task goes on', async () => {
  console.log(`KILL_SEED=${SEED}`);
  const { userData } = desktop;
  const { env, workspace } = separateFolders();
  [marks, read] = [0, new Map()];
  provider.otherwise((chat) => replyTo(chat, workspace));
  patchSettings({ loopsEnabled: true, loopMaxIterations: 0, toolSurface: 'full' });
  installTinyModel(userData);
  writeServerList(userData, [localServer('x')]);
  const pages = await launchHeadless();
  onTestFinished(() => pages.close());

  const options = { userData, cwd: workspace, env: { ...env, OSKAVEL_NO_SANDBOX: '1' } };
  let program = await launchBackEnd(options);
  const page = await openPage(pages, await program.nextAddress());
  const { call } = drive(page);
  // From here on the page is only a way to the back end, and its views would take longest to load.
  await page.route('**/assets/*', (route) => route.abort());
  const send = (conversationId: string, content: string) =>
    call(chat.send, { conversationId, model: provider.model, content });

  /** Answers the processes that were left for a moment. */
  async function killAndStart(): Promise<number[]> {
    await program.kill();
    const left = processesOf(userData);
    await page.goto('about:blank');
    program = await launchBackEnd(options);
    await page.goto(await program.nextAddress());
    return left;
  }

  for (const tool of ['shell_command', 'apply_patch', 'x__work']) {
    await call(permissions.setGlobalPolicy, tool, 'allow');
  }
  const tasks = new Map<string, string>();
  for (const name of USER_TASKS) tasks.set(name, (await call(conversation.create, provider.model)).id);
  const loop = await call(loops.create, { mode: 'autonomous', model: provider.model, tasks: [LOOP_TASK] });
  const collection = await call(rag.collection.create, { name: 'Notes', embedderId: DEFAULT_EMBEDDER_ID });

  for (let round = 1; round <= KILLS; round++) {
    // The kill cuts off the answers.
    void Promise.allSettled([
      ...[...tasks].map(([name, id]) => send(id, `${name} #${++marks}#`)),
      call(rag.document.ingest, collection.id, [notesOf(500)]),
      call(shellBg.spawn, { command: SERVER }),
      call(terminal.spawn, { id: 'shell' }),
      // A browser takes longer to start than most of these lives last.
      round % 3 === 1 && call(browser.newTab, { url: 'about:blank' }),
    ]);
    await sleep(moment(`work ${round}`) * LONGEST_WORK_MS);
    const asked = provider.chats.length;
    const left = await killAndStart();
    if (round % 3 === 0) {
      // While it still recovers what the first kill has left.
      await sleep(moment(`start ${round}`) * 200);
      left.push(...(await killAndStart()));
    }

    expect(await call(persistence.getStatus)).toMatchObject({ openError: null });
    expect(await call(persistence.runIntegrityCheck)).toMatchObject({ result: 'ok' });
    await Promise.all([...tasks].map(([name, id]) => send(id, `${name}, well?`)));
    await expect.poll(() => provider.chats.slice(asked).map(taskOf)).toContain(LOOP_TASK);
    expect(provider.requests.flatMap(({ refusal }) => refusal ?? [])).toEqual([]);
    for (const [name, id] of [...tasks, [LOOP_TASK, loop.conversationId] as const]) {
      // The loop's turn goes on meanwhile.
      const known = read.get(name);
      const stored = JSON.stringify(await call(conversation.getMessages, id));
      expect(known?.filter((mark) => !stored.includes(mark))).toEqual([]);
    }
    await expect.poll(() => left.filter(isAlive)).toEqual([]);
  }
  expect(await program.stop()).toBe(0);
  await expect.poll(() => processesOf(userData)).toEqual([]);

  for (const name of readdirSync(workspace)) {
    // Between the creation of a file and its text, a kill leaves it empty.
    expect(readFileSync(join(workspace, name), 'utf8')).toMatch(/^((\d)\2{9999}\n)?$/);
  }
  const files = readdirSync(userData, { recursive: true, encoding: 'utf8' });
  expect(files.filter((name) => /\.(tmp|corrupt)/.test(name))).toEqual([]);
  checkIndexes();
}, 1_200_000);

/** From 0 to 1, and the same for the same seed. */
function moment(name: string): number {
  return createHash('sha256').update(`${SEED} ${name}`).digest().readUInt32BE() / 2 ** 32;
}

/** Every prompt names its task. */
function taskOf({ messages }: Pick<Chat, 'messages'>): string {
  const last = messages.findLast(({ role }) => role === 'user');
  return [...USER_TASKS, LOOP_TASK].find((name) => String(last?.content).includes(name))!;
}

/** A turn runs commands, changes files, and ends with a long answer. */
function replyTo({ messages }: Chat, workspace: string): FixedReply {
  const said = messages.filter(({ role }) => role !== 'system');
  const task = taskOf({ messages });
  read.set(task, JSON.stringify(said).match(/#\d+#/g) ?? []);
  const question = said.findLastIndex(({ role }) => role === 'user');
  if (String(said[question]?.content).endsWith('well?')) return `Well, #${++marks}#.`;

  const run = (command: string) => ({ call: 'shell_command', args: { command } });
  const rounds: FixedReply[] = [
    ['Let me see.', run(`sleep 0.1; printf '#%d#' ${++marks}`)],
    { call: 'apply_patch', args: { patch: patchOf(workspace, `${task}.txt`) } },
    [
      { call: 'create_document', args: { name: 'a.md', mimeType: 'text/markdown', content: 'A document' } },
      { call: 'memory_add', args: { content: `${task} has come to ${marks}` } },
      { call: 'x__work' },
    ],
    run(SERVER),
    // An iteration that ends would put the loop's next one off until after the next kill.
    task === LOOP_TASK ? { stall: true } : { steps: Array.from({ length: 20 }, () => `#${++marks}# `), paceMs: 20 },
  ];
  return rounds[said.slice(question).filter(({ role }) => role === 'assistant').length]!;
}

/** Replaces the one long line of the file, which is a digit repeated. */
function patchOf(workspace: string, name: string): string {
  const path = join(workspace, name);
  const change = existsSync(path)
    ? `*** Update File: ${name}\n-${readFileSync(path, 'utf8')}`
    : `*** Add File: ${name}\n`;
  return `*** Begin Patch\n${change}+${String(marks % 10).repeat(10_000)}\n*** End Patch`;
}

/** Everything that the program has started, and what that has started: all inherit its environment. */
function processesOf(userData: string): number[] {
  return readdirSync('/proc')
    .map(Number)
    .filter((pid) => pid > 0 && namesFolder(pid, userData));
}

function namesFolder(pid: number, folder: string): boolean {
  try {
    return ['environ', 'cmdline'].some((name) => readFileSync(`/proc/${pid}/${name}`, 'utf8').includes(folder));
  } catch {
    return false;
  }
}

/** Each search index must hold what its table does. */
function checkIndexes(): void {
  const db = getDb();
  const rows = (sql: string) => db.prepare<[], string>(sql).pluck().all();
  for (const name of rows("SELECT name FROM sqlite_master WHERE sql LIKE '%USING fts5%'")) {
    db.exec(`INSERT INTO ${name} (${name}, rank) VALUES ('integrity-check', 1)`);
  }
  expect(rows('SELECT chunk_rowid FROM rag_chunk_vec ORDER BY 1')).toEqual(
    rows('SELECT rowid FROM rag_chunks ORDER BY 1'),
  );
  expect(db.pragma('foreign_key_check')).toEqual([]);
}
