import type { Db } from '../sqlite';

export interface Migration {
  version: number;
  /** Shown to the user when the step fails. */
  description: string;
  /** Runs inside the step's transaction. On a database that already has its effect it must change nothing. */
  up(db: Db): void;
}
