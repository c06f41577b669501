import type { Off } from '#bridge';

const STICK_THRESHOLD_PX = 120;

/**
 * Keeps the end of the content in view until the user scrolls up, and again once they are back near it. The first
 * child of `approvals` is never pushed out at the top, because it is the one that a key would answer.
 */
export function stickToBottom(area: HTMLElement, content: HTMLElement, approvals: HTMLElement): Off {
  let stuck = true;
  let lastTop = 0;

  function notePosition(): void {
    const top = area.scrollTop;
    if (area.scrollHeight - top - area.clientHeight <= STICK_THRESHOLD_PX) stuck = true;
    // Content that grows leaves the bottom behind as well, but never moves the position up.
    else if (top < lastTop) stuck = false;
    lastTop = top;
    // The browser holds the line that is being read in place. At the bottom its corrections would look like the user's.
    area.style.overflowAnchor = stuck ? 'none' : 'auto';
  }

  function follow(): void {
    notePosition();
    if (!stuck) return;
    area.scrollTop = area.scrollHeight;
    approvals.firstElementChild?.scrollIntoView({ block: 'nearest' });
    lastTop = area.scrollTop;
  }

  const sizes = new ResizeObserver(follow);
  sizes.observe(area);
  sizes.observe(content);
  area.addEventListener('scroll', notePosition, { passive: true });
  return () => {
    sizes.disconnect();
    area.removeEventListener('scroll', notePosition);
  };
}
