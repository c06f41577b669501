// A process of its own that, for each message, opens the database as the program does and runs some statements.

import { installDesktop } from '#platform';
import { errorMessage } from '#services/base';
import { closeDb, getDb } from '#services/db';
import { createFakeDesktop } from '../kit/fakes/desktop';

export interface Job {
  userData: string;
  statements: [sql: string, ...values: unknown[]][];
}

process.on('message', ({ userData, statements }: Job) => {
  installDesktop(createFakeDesktop(userData));
  try {
    const rows = statements.flatMap(([sql, ...values]) => {
      const statement = getDb().prepare(sql);
      if (statement.reader) return statement.all(...values);
      statement.run(...values);
      return [];
    });
    closeDb();
    process.send?.(rows);
  } catch (error) {
    process.send?.(errorMessage(error));
  }
});
