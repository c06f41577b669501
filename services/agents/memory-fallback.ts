import { perRun } from '#platform';
import { errorMessage } from '#services/base';
import { type Db, getDb, isDbUnavailableError } from '#services/db';

const MEMORY_CAP = 500;
const DB_RETRY_MS = 30_000;

/** Where a store keeps its newest records while the database cannot be opened. They are never copied into it. */
export function memoryFallback<Stored extends { id: string }>(storeName: string) {
  const state = perRun(() => ({ records: new Map<string, Stored>(), dbRetryAfter: 0 }));
  return {
    /** Nothing while the store works in memory. */
    db(): Db | undefined {
      if (Date.now() < state().dbRetryAfter) return undefined;
      try {
        return getDb();
      } catch (error) {
        if (!isDbUnavailableError(error)) throw error;
        state().dbRetryAfter = Date.now() + DB_RETRY_MS;
        console.warn(`[${storeName}] persistence unavailable, falling back to memory: ${errorMessage(error)}`);
        return undefined;
      }
    },
    add(record: Stored): void {
      const { records } = state();
      records.set(record.id, record);
      const [oldest] = records.keys();
      if (oldest && records.size > MEMORY_CAP) records.delete(oldest);
    },
    update(id: string, change: (stored: Stored) => Partial<Stored>): void {
      const { records } = state();
      const stored = records.get(id);
      if (stored) records.set(id, { ...stored, ...change(stored) });
    },
    get: (id: string): Stored | null => state().records.get(id) ?? null,
    /** The last one added comes first. */
    list: (): Stored[] => [...state().records.values()].reverse(),
  };
}
