// Annotated screenshots. The records live in memory; the files stay for good.

import { mkdir, writeFile } from 'node:fs/promises';
import { dirname } from 'node:path';
import type { AnnotationInput, ScreenshotAnnotation, ScreenshotEvidence } from '#bridge';
import { perRun } from '#platform';
import { asString, strictClock, userDataPath } from '#services/base';
import { boundedText } from '../observer/redact';
import { developerTab } from '../sessions/adapter';
import { ANSWER_TIMEOUT_MS, type Caller, type TabArgs } from '../sessions/commands';
import { attach, currentUrl, readSteadily } from './page';

const MAX_SCREENSHOT_BYTES = 15 * 1024 * 1024;
const MAX_ANNOTATIONS = 50;
const MAX_LABEL = 120;
/**
 * Counted over all tabs together, so a busy tab can push out the records of another.
 */
const MAX_EVIDENCE_RECORDS = 100;
const DEFAULT_COLOR = '#ffb020';

const evidence = perRun(() => ({ records: [] as ScreenshotEvidence[] }));
/** The time names the file and the record. */
const uniqueTime = strictClock();

/**
 * The annotations are not drawn into the picture. The PNG is written as captured, and they are
 * kept beside it in the record.
 */
export async function captureAnnotatedScreenshot(
  args: TabArgs & { annotations?: AnnotationInput[] },
  caller?: Caller,
): Promise<ScreenshotEvidence> {
  const page = attach(args, caller);
  // Cut to 50 before they are checked, so a faulty one after that does no harm. A faulty one among
  // them fails the call before any picture is taken.
  const annotations = (args.annotations ?? []).slice(0, MAX_ANNOTATIONS).map(toAnnotation);
  const { view } = developerTab(page.targetId);
  const { targetId, url, png } = await readSteadily(page, async () => {
    // Unlike a command to the page, the picture would not wait until the address is read.
    await currentUrl(page);
    return { png: await view.capturePng({ timeoutMs: ANSWER_TIMEOUT_MS }) };
  });
  if (png.length === 0) throw new Error('CDP returned an empty screenshot');
  if (png.length > MAX_SCREENSHOT_BYTES) throw new Error(`Screenshot exceeded ${MAX_SCREENSHOT_BYTES} bytes`);

  const at = uniqueTime();
  const path = userDataPath('artifacts', 'browser-developer', `${targetId}-${at}.png`);
  // The record is added only after the file is written, so a failed write leaves no record of a
  // missing file.
  await mkdir(dirname(path), { recursive: true });
  await writeFile(path, png);
  const referenceId = `browser-screenshot:${targetId}:${at}`;
  const record = { referenceId, targetId, url, path, bytes: png.length, annotations, at };
  // The oldest go first: the 101st record drops the first one. Its file remains.
  evidence().records = [...evidence().records, record].slice(-MAX_EVIDENCE_RECORDS);
  return record;
}

/**
 * Oldest first, in the order in which they were added.
 */
export function listEvidence(targetId: string): ScreenshotEvidence[] {
  return evidence().records.filter((record) => record.targetId === targetId);
}

export function clearEvidence(targetId: string): void {
  evidence().records = evidence().records.filter((record) => record.targetId !== targetId);
}

function toAnnotation(
  { label, x, y, width, height, color = '' }: AnnotationInput,
  index: number,
): ScreenshotAnnotation {
  // `Number.isFinite` converts nothing, so the text `'2'` is refused. The message counts from 0,
  // as the caller's list does, while the ids below count from 1.
  if (![x, y].every(Number.isFinite)) throw new Error(`annotations[${index}] requires finite x and y coordinates`);
  // A missing or non-finite length becomes undefined instead of an error, and a negative one
  // becomes 0.
  const length = (pixels = Number.NaN) => (Number.isFinite(pixels) ? Math.max(0, pixels) : undefined);
  return {
    id: `annotation-${index + 1}`,
    label: boundedText(asString(label), MAX_LABEL),
    x: Math.max(0, x),
    y: Math.max(0, y),
    width: length(width),
    height: length(height),
    color: /^#[\da-f]{6}$/i.test(color) ? color : DEFAULT_COLOR,
  };
}
