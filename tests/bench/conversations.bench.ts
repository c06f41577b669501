// 2,000 tasks with 200,000 messages of 60 words. Each request stands beside the bare statements that do its work.

import { statSync } from 'node:fs';
import { conversation, type Request, sessions } from '#bridge';
import { installDesktop } from '#platform';
import { backfillSessionsFts, registerConversationHandlers } from '#services/conversations';
import { closeDb, dbPath, getDb, transaction } from '#services/db';
import { createFakeDesktop } from '../kit/fakes/desktop';
import { tempFolder } from '../kit/temp';
import { say } from '../kit/transcripts';
import { figure, measure, median, round } from './figures';

const TASKS = 2000;
const MESSAGES_A_TASK = 100;
const WORDS_A_MESSAGE = 60;
const VOCABULARY = 20_000;
/** Found in 88 % of all messages. */
const COMMON_WORD = 'weir';

/**
 * The fake has to be installed before the handlers are registered, since `call` dispatches to them
 * through this same object.
 */
const fake = createFakeDesktop(tempFolder());
installDesktop(fake);
registerConversationHandlers();

function randomText(): string {
  // The exponent is even, so small numbers are far more frequent, as common words are in real
  // text: half the words fall below word142, the square root of 20,000, and the rest spread up to
  // word19999.
  const words = Array.from({ length: WORDS_A_MESSAGE }, () => `word${Math.floor(VOCABULARY ** Math.random())}`);
  if (Math.random() < 0.88) words[0] = COMMON_WORD;
  return words.join(' ');
}

async function call<Args extends unknown[]>(request: Request<Args>, ...args: Args): Promise<void> {
  const answer = await fake.requests.dispatch(request.channel, args);
  // A request that failed would otherwise be timed as a fast one.
  if (!answer.success) throw new Error(answer.error);
}

/**
 * `work` gets the number of the run, which lets a statement write something new each time.
 */
async function medianMs(runs: number, work: (run: number) => unknown): Promise<number> {
  const times: number[] = [];
  for (let run = 0; run < runs; run++) times.push((await measure(() => work(run))).ms);
  return median(times);
}

/**
 * Times the plain statements first and then our own code, on the same database. `sql` is called
 * for each run, and an empty `goal` leaves the note with the plain time alone.
 */
async function compare(
  name: string,
  goal: string,
  ours: (run: number) => unknown,
  sql: (run: number) => string,
  runs = 5,
) {
  const plainMs = await medianMs(runs, (run) => transaction((db) => db.exec(sql(run))));
  figure(name, await medianMs(runs, ours), 'ms', `plain SQLite ${round(plainMs)} ms${goal && `; ${goal}`}`);
}

// One transaction for all 202,000 rows; a commit for each would take far longer than the
// benchmark.
transaction((db) => {
  const addTask = db.prepare(
    "INSERT INTO conversations (id, title, model, created_at, updated_at) VALUES (?, ?, 'm', 1, ?)",
  );
  const addMessage = db.prepare(
    'INSERT INTO messages (id, conversation_id, role, content, created_at) VALUES (?, ?, ?, ?, ?)',
  );
  // The task's number serves as updated_at, so the order by last update is definite.
  for (let task = 0; task < TASKS; task++) {
    addTask.run(`task-${task}`, `Task ${task}`, task);
    for (let n = 0; n < MESSAGES_A_TASK; n++) {
      addMessage.run(`message-${task}-${n}`, `task-${task}`, n % 2 ? 'assistant' : 'user', randomText(), n);
    }
  }
});

// Both sides build into an empty index, as the first start does.
getDb().exec(
  'CREATE VIRTUAL TABLE plain_fts USING fts5(source UNINDEXED, conversation_id UNINDEXED, message_id UNINDEXED, title, body, tokenize = "porter unicode61 remove_diacritics 2")',
);
// Run once: a second run would no longer find the index empty.
await compare(
  'build the search index',
  'under 30,000',
  () => backfillSessionsFts(),
  () => `
    INSERT INTO plain_fts SELECT 'conversation', id, NULL, title, '' FROM conversations;
    INSERT INTO plain_fts SELECT 'message', conversation_id, id, '', content FROM messages`,
  1,
);
// Without this, the size below would include the second index and the pages it leaves free.
getDb().exec('DROP TABLE plain_fts; VACUUM');
closeDb();
figure('database', statSync(dbPath()).size / 1e6, 'MB');

/**
 * The outer call fixes the limit, and the inner one is what `compare` calls for each run. Ordering
 * by rank makes SQLite score every match, about 176,000 messages here, however few rows are kept.
 */
const bestRows = (limit: number) => () =>
  `SELECT conversation_id FROM sessions_fts WHERE sessions_fts MATCH '${COMMON_WORD}' ORDER BY rank LIMIT ${limit}`;
/**
 * The count is a subquery for each task, so listing all of them counts 2,000 times.
 */
const withCounts = 'SELECT *, (SELECT count(*) FROM messages WHERE conversation_id = c.id) FROM conversations c';

await compare('search for a common word', 'under 500', () => call(sessions.search, COMMON_WORD), bestRows(50));
await compare(
  'list the tasks with that word',
  'under 500',
  () => call(sessions.list, { query: COMMON_WORD }),
  bestRows(500),
);
await compare(
  'a page of 50 tasks',
  'under 100',
  () => call(sessions.list),
  () => `${withCounts} WHERE archived = 0 ORDER BY updated_at DESC LIMIT 50`,
);
await compare(
  'all tasks with their message counts',
  '',
  () => call(conversation.list),
  () => withCounts,
);
// The run's number makes each title differ from the last, so no rename is without effect. Both
// sides change the same task, the plain one its index row as well.
await compare(
  'rename a task',
  'under 300',
  (run) => call(conversation.updateTitle, 'task-0', `Renamed ${run}`),
  (run) => `
    UPDATE conversations SET title = 'Plain ${run}' WHERE id = 'task-0';
    DELETE FROM sessions_fts WHERE conversation_id = 'task-0' AND source = 'conversation';
    INSERT INTO sessions_fts VALUES ('conversation', 'task-0', NULL, 'Plain ${run}', '')`,
);
// A single save is short and its time scatters, hence 51 runs; the odd number has a true middle.
// The plain ids "0" to "50" cannot clash with the "message-" ids from above.
await compare(
  'save a message',
  '',
  () => say('task-0', randomText()),
  (run) => `
    INSERT INTO messages (id, conversation_id, role, content, created_at) VALUES ('${run}', 'task-0', 'user', '${randomText()}', 1);
    INSERT INTO sessions_fts VALUES ('message', 'task-0', '${run}', '', '${randomText()}')`,
  51,
);
// The index is full by now, so this is what backfillSessionsFts costs at an ordinary start.
await compare(
  'start with the index built',
  '',
  () => backfillSessionsFts(),
  () => 'SELECT count(*) FROM sessions_fts',
);
closeDb();
