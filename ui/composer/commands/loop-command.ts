/**
 * Turns the arguments of a loop command into a mode with its task, mission or interval, or into a
 * usage text in error that callers must check first.
 */
interface ParsedLoopCommand {
  mode: 'self_paced' | 'interval' | 'autonomous';
  instruction?: string;
  intervalSeconds?: number;
  tasks?: string[];
  /** How the command is used, when its arguments are not usable. */
  error?: string;
}

const UNIT_SECONDS: Record<string, number> = { s: 1, m: 60, h: 3600 };

/** Reads what follows "/loop". */
export function parseLoopCommand(rest: string): ParsedLoopCommand {
  const text = rest.trim();
  if (!text) return { mode: 'self_paced', error: 'Usage: /loop <task> · /loop 5m <task> · /loop --auto <mission>' };

  if (/^--auto\b/.test(text)) {
    const instruction = text.slice('--auto'.length).trim();
    return { mode: 'autonomous', ...(instruction ? { instruction } : { error: 'Usage: /loop --auto <mission>' }) };
  }

  // "5m run tests" gives 5, "m" and "run tests", so 300 seconds. In "5 minutes of tests" a letter
  // follows the "m", the match fails, and the whole text becomes a self-paced task.
  const [, count, unit = '', task] = /^(\d+)\s*([smh])\b\s*(.*)/is.exec(text) ?? [];
  const unitSeconds = UNIT_SECONDS[unit.toLowerCase()];
  if (!unitSeconds) return { mode: 'self_paced', tasks: [text] };
  const intervalSeconds = Number(count) * unitSeconds;
  return { mode: 'interval', intervalSeconds, ...(task ? { tasks: [task] } : { error: 'Usage: /loop 5m <task>' }) };
}
