import { perRun } from '#platform';
import { type Db, getDb, trackDatabaseOutage } from '#services/db';

const MEMORY_CAP = 500;

/** Where a store keeps its newest records while the database cannot be opened. They are never copied into it. */
export function memoryFallback<Stored extends { id: string }>(storeName: string) {
  const records = perRun(() => new Map<string, Stored>());
  const database = trackDatabaseOutage(storeName);
  return {
    /** Nothing while the store works in memory. */
    db: (): Db | undefined => database.attempt(getDb),
    add(record: Stored): void {
      records().set(record.id, record);
      const [oldest] = records().keys();
      if (oldest && records().size > MEMORY_CAP) records().delete(oldest);
    },
    update(id: string, change: (stored: Stored) => Partial<Stored>): void {
      const stored = records().get(id);
      if (stored) records().set(id, { ...stored, ...change(stored) });
    },
    get: (id: string): Stored | null => records().get(id) ?? null,
    /** The last one added comes first. */
    list: (): Stored[] => [...records().values()].reverse(),
  };
}
