/*
 * Turns a mouse-down on a handle into a drag that is followed on the whole document, so the
 * pointer may leave the handle. `start` holds the size and pointer position at mouse-down, and
 * while it is set an effect keeps the listeners and the resize cursor in place.
 */
import { type MouseEvent, useEffect, useEffectEvent, useState } from 'react';

export interface ResizeBounds {
  min: number;
  max: number;
}

export interface ResizeOptions {
  axis?: 'x' | 'y';
  /** With -1, dragging left or up makes the panel larger. */
  direction?: 1 | -1;
}

export function clampSize(size: number, { min, max }: ResizeBounds): number {
  // The minimum is applied first, so `max` wins if the two ever cross.
  return Math.min(max, Math.max(min, size));
}

/** Resizes a panel while its edge is dragged. `onResizeStart` is the handle's mouse-down handler. */
export function useResizeDrag(
  size: number,
  setSize: (size: number) => void,
  bounds: ResizeBounds,
  { axis = 'x', direction = 1 }: ResizeOptions = {},
) {
  const [start, setStart] = useState<{ size: number; coordinate: number }>();
  const coordinateOf = (event: { clientX: number; clientY: number }) => (axis === 'x' ? event.clientX : event.clientY);

  const follow = useEffectEvent((event: globalThis.MouseEvent) => {
    // Measured from the start, not from the last move, so clamping loses nothing. Start 300 at x
    // 500 with direction -1: at x 460 the size is 300 + (-40) * -1 = 340.
    if (start) setSize(clampSize(start.size + (coordinateOf(event) - start.coordinate) * direction, bounds));
  });

  useEffect(() => {
    if (!start) return;
    const { style } = document.body;
    const cursorBefore = style.cursor;
    style.cursor = axis === 'x' ? 'col-resize' : 'row-resize';
    const drag = new AbortController();
    const { signal } = drag;
    const end = () => {
      // One abort removes all four listeners; clearing `start` then runs the cleanup, which
      // restores the cursor.
      drag.abort();
      setStart(undefined);
    };
    document.addEventListener('mousemove', (event) => follow(event), { signal });
    document.addEventListener('mouseup', end, { signal });
    document.addEventListener('pointercancel', end, { signal });
    addEventListener('blur', end, { signal });
    return () => {
      drag.abort();
      style.cursor = cursorBefore;
    };
  }, [start, axis]);

  function onResizeStart(event: MouseEvent): void {
    if (event.button !== 0) return;
    event.preventDefault();
    setStart({ size, coordinate: coordinateOf(event) });
  }

  return { dragging: start !== undefined, onResizeStart };
}
