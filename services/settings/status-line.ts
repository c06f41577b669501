// Which chips the status line shows, and how. The user may edit the file by hand, so it is read at every request.

import { mkdirSync, readFileSync } from 'node:fs';
import {
  DEFAULT_STATUSLINE_CONFIG,
  STATUSLINE_ALL_SLOTS,
  type StatusLineConfig,
  type StatusLineInput,
  type StatusLineSlot,
  statusline,
} from '#bridge';
import {
  errorCode,
  handle,
  isRecord,
  listOf,
  parseFrontMatter,
  serializeFrontMatter,
  trimmedText,
  userDataPath,
  writeFileAtomic,
} from '#services/base';

const FILE_NAME = 'statusline.md';
/**
 * Each save writes this text below the front matter. Loading takes only the parsed data, so
 * nothing in the body affects the configuration.
 */
const HELP_TEXT = `# Oskavel status-line configuration

Edit the frontmatter above to reorder slots or customise format strings.
Available slots: ${STATUSLINE_ALL_SLOTS.join(', ')}.
Format placeholders depend on the slot — see docs.`;

export function registerStatusLineHandlers(): void {
  handle(statusline.get, loadStatusLineConfig);
  // A set without input counts as an empty one, which stores the default slots and formats with
  // the source "user".
  handle(statusline.set, (input?) => saveStatusLineConfig(input ?? {}));
  handle(statusline.availableSlots, () => STATUSLINE_ALL_SLOTS);
}

function loadStatusLineConfig(): StatusLineConfig {
  try {
    return userConfig(parseFrontMatter(readFileSync(userDataPath(FILE_NAME), 'utf8')).data);
  } catch (error) {
    // Until the first save there is no file, so that case falls back to the defaults without a log
    // entry.
    if (errorCode(error) !== 'ENOENT') console.error(`[statusline-config] failed to read ${FILE_NAME}:`, error);
    return DEFAULT_STATUSLINE_CONFIG;
  }
}

function saveStatusLineConfig(input: StatusLineInput): StatusLineConfig {
  // Input goes through the same normalisation as a file that was read, so the returned
  // configuration matches what the next get answers.
  const config = userConfig(input);
  const text = serializeFrontMatter({ slots: config.slots, formats: config.formats }, HELP_TEXT);
  mkdirSync(userDataPath(), { recursive: true });
  writeFileAtomic(userDataPath(FILE_NAME), text);
  return config;
}

function userConfig({ slots, formats }: { slots?: unknown; formats?: unknown }): StatusLineConfig {
  return {
    slots: normalizeSlots(slots),
    formats: { ...DEFAULT_STATUSLINE_CONFIG.formats, ...normalizeFormats(formats) },
    source: 'user',
  };
}

function normalizeSlots(value: unknown): StatusLineSlot[] {
  // The set removes duplicates after trimming and lowercasing, and keeps the first position of
  // each name: " Model ", tokens, model gives model, tokens.
  const names = new Set(listOf(value).map((name) => trimmedText(name).toLowerCase()));
  // Looking each name up in the known slots drops the unknown ones while keeping the user's order.
  const slots = [...names].flatMap((name) => STATUSLINE_ALL_SLOTS.filter((slot) => slot === name));
  return slots.length > 0 ? slots : DEFAULT_STATUSLINE_CONFIG.slots;
}

/** A template keeps the blanks around it, unless they are all it has. */
function normalizeFormats(value: unknown): StatusLineInput['formats'] {
  if (!isRecord(value)) return {};
  // Trimming only decides whether a template counts. The untrimmed value is what gets stored, so "
  // {name} " keeps its blanks.
  const given = STATUSLINE_ALL_SLOTS.filter((slot) => trimmedText(value[slot]));
  return Object.fromEntries(given.map((slot) => [slot, value[slot]]));
}
