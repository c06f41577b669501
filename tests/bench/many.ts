// What benchmarks need in large numbers.

import type { View } from '../kit/view/start';

/**
 * Stores tasks named "Task 0", "Task 1" and so on, the most recent first, each with its messages. A task's id is its
 * number in 36 digits.
 */
export async function storeTasks(view: View<unknown>, tasks: number, messagesEach: number): Promise<void> {
  await view.inBackEnd(
    ({ db }, { tasks, messagesEach }) => {
      const upTo = (count: number) =>
        `WITH RECURSIVE numbers(n) AS (SELECT 0 UNION ALL SELECT n + 1 FROM numbers WHERE n + 1 < ${count})`;
      db.transaction((sql) =>
        sql.exec(`
          ${upTo(tasks)} INSERT INTO conversations (id, title, model, created_at, updated_at)
            SELECT printf('%036d', n), 'Task ' || n, 'scripted', 1, ${Date.now()} - (n + 1) * 60000 FROM numbers;
          ${upTo(messagesEach)} INSERT INTO messages (id, conversation_id, role, content, created_at)
            SELECT id || n, id, iif(n % 2, 'assistant', 'user'), 'Message ' || n || ': retry the ledger', n
            FROM conversations, numbers`),
      );
    },
    { tasks, messagesEach },
  );
}

/** Files of one text, spread over 250 folders. */
export function manyFiles(count: number, text: string): Record<string, string> {
  return Object.fromEntries(Array.from({ length: count }, (_, index) => [nameOfFile(index), text]));
}

export function nameOfFile(index: number): string {
  return `${index % 250}/${index}.txt`;
}
