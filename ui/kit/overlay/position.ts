/** The least distance between a popover and the window's edges, in pixels. */
const VIEWPORT_PADDING = 8;
/** The distance between a popover and its anchor, in pixels. */
const ANCHOR_GAP = 4;

/** The side of the anchor, then which edges line up. */
export type PopoverAlign = 'bottom-start' | 'bottom-end' | 'top-start' | 'top-end' | 'right-start' | 'left-start';

type Anchor = Pick<DOMRect, 'top' | 'bottom' | 'left' | 'right'>;

/** Where a popover stands in the window. One that does not fit below its anchor goes above it. */
export function computePosition(anchor: Anchor, size: { width: number; height: number }, align: PopoverAlign) {
  const above = anchor.top - size.height - ANCHOR_GAP;
  const below = anchor.bottom + ANCHOR_GAP;
  const wanted = {
    'bottom-start': { top: below, left: anchor.left },
    'bottom-end': { top: below, left: anchor.right - size.width },
    'top-start': { top: above, left: anchor.left },
    'top-end': { top: above, left: anchor.right - size.width },
    'right-start': { top: anchor.top, left: anchor.right + ANCHOR_GAP },
    'left-start': { top: anchor.top, left: anchor.left - size.width - ANCHOR_GAP },
  }[align];

  const maxTop = innerHeight - size.height - VIEWPORT_PADDING;
  const maxLeft = innerWidth - size.width - VIEWPORT_PADDING;
  const flipped = above >= VIEWPORT_PADDING ? above : maxTop;
  return {
    top: Math.max(VIEWPORT_PADDING, wanted.top > maxTop ? flipped : wanted.top),
    left: Math.max(VIEWPORT_PADDING, Math.min(wanted.left, maxLeft)),
  };
}
