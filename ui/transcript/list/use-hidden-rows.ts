// A long task paints at once because only its newest rows are mounted first. The older ones follow in batches.

import { type RefObject, useEffect, useRef, useState } from 'react';
import { onRevealTranscript } from './reveal';

export const TRANSCRIPT_TAIL = 36;
/** What stands in for a hidden row. */
export const TRANSCRIPT_SPACER_PX = 72;
const TRANSCRIPT_REVEAL_BATCH = 48;
const FRAMES_BEFORE_REVEAL = 3;
const NEAR_TOP_PX = 480;

const initialHiddenPrefix = (rows: number) => Math.max(0, rows - TRANSCRIPT_TAIL);
const nextHiddenPrefix = (hidden: number) => Math.max(0, hidden - TRANSCRIPT_REVEAL_BATCH);

/**
 * How many of the oldest rows are `hidden`, that is not mounted yet. Rows that are added at the end never raise the
 * number. Those that are `prepended`, as the older part of a long task is, begin hidden.
 */
export function useHiddenRows(rows: { id: string }[], scrollArea: RefObject<HTMLElement | null>) {
  const [hidden, setHidden] = useState(() => initialHiddenPrefix(rows.length));
  const [{ firstId, prepended }, setStart] = useState({ firstId: rows[0]?.id, prepended: 0 });
  const framesWaited = useRef(0);

  if (firstId !== rows[0]?.id) {
    const added = rows.findIndex(({ id }) => id === firstId);
    setStart({ firstId: rows[0]?.id, prepended: prepended + Math.max(added, 0) });
    if (added > 0) setHidden(hidden + added);
    else if (firstId === undefined || rows.length === 0) setHidden(initialHiddenPrefix(rows.length));
  }

  useEffect(() => onRevealTranscript(() => setHidden(0)), []);

  // Each batch asks for the next one, so that a slow machine is never given two at once.
  useEffect(() => {
    const area = scrollArea.current;
    if (hidden === 0 || !area) return;
    const reveal = () => setHidden(nextHiddenPrefix);
    let frame = requestAnimationFrame(function step() {
      if (++framesWaited.current < FRAMES_BEFORE_REVEAL) frame = requestAnimationFrame(step);
      else reveal();
    });
    const revealNearTop = () => area.scrollTop < NEAR_TOP_PX && reveal();
    area.addEventListener('scroll', revealNearTop, { passive: true });
    return () => {
      cancelAnimationFrame(frame);
      area.removeEventListener('scroll', revealNearTop);
    };
  }, [hidden, scrollArea]);

  return { hidden, prepended };
}
