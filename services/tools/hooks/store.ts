import { randomUUID } from 'node:crypto';
import { DEFAULT_HOOK_TIMEOUT_MS, type HookEvent, type HookInput, type HookPatch, type HookRecord } from '#bridge';
import { getDb, prepared } from '#services/db';

type HookRow = Omit<HookRecord, 'enabled'> & { enabled: number };

const SELECT_SQL =
  'SELECT id, event, label, command, enabled, created_at AS createdAt, language, timeout_ms AS timeoutMs FROM hooks';

const INSERT_SQL = `
  INSERT INTO hooks (id, event, label, command, enabled, created_at, language, timeout_ms)
  VALUES (@id, @event, @label, @command, 1, @createdAt, @language, @timeoutMs)`;

const UPDATE_SQL = `
  UPDATE hooks SET event = coalesce(@event, event), label = coalesce(@label, label),
    command = coalesce(@command, command), enabled = coalesce(@enabled, enabled),
    language = coalesce(@language, language), timeout_ms = coalesce(@timeoutMs, timeout_ms)
  WHERE id = @id`;

export function listHooks(): HookRecord[] {
  return getDb().prepare<[], HookRow>(`${SELECT_SQL} ORDER BY event, created_at, rowid`).all().map(rowToHook);
}

/** The enabled hooks of one event, oldest first. */
export function listHooksForEvent(event: HookEvent): HookRecord[] {
  const sql = `${SELECT_SQL} WHERE event = ? AND enabled != 0 ORDER BY created_at, rowid`;
  return prepared<[string], HookRow>(getDb(), sql).all(event).map(rowToHook);
}

export function createHook({ event, label, command, language, timeoutMs }: HookInput): HookRecord {
  const hook = {
    id: randomUUID(),
    event,
    label,
    command,
    createdAt: Date.now(),
    language: language ?? 'js',
    timeoutMs: timeoutOrDefault(timeoutMs),
  };
  getDb().prepare(INSERT_SQL).run(hook);
  return { ...hook, enabled: true };
}

export function updateHook(id: string, { event, label, command, enabled, language, timeoutMs }: HookPatch): void {
  const flag = enabled === undefined ? undefined : Number(Boolean(enabled));
  getDb()
    .prepare(UPDATE_SQL)
    .run({ id, event, label, command, enabled: flag, language, timeoutMs: positive(timeoutMs) });
}

export function deleteHook(id: string): void {
  getDb().prepare('DELETE FROM hooks WHERE id = ?').run(id);
}

export function timeoutOrDefault(timeoutMs: unknown): number {
  return positive(timeoutMs) ?? DEFAULT_HOOK_TIMEOUT_MS;
}

function positive(value: unknown): number | undefined {
  return typeof value === 'number' && value > 0 ? value : undefined;
}

function rowToHook(row: HookRow): HookRecord {
  const language = row.language === 'shell' ? 'shell' : 'js';
  return { ...row, enabled: row.enabled !== 0, language, timeoutMs: timeoutOrDefault(row.timeoutMs) };
}
