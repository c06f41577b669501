/*
 * Draws a focusable separator that turns mouse drags, arrow keys, Home and double clicks into
 * calls of `onResize`. The size is held by the parent: each key press starts from the `size` prop,
 * while `useResizeDrag` follows the mouse and reports whether a drag is running.
 */
import type { KeyboardEvent } from 'react';
import { classes } from '../styling';
import styles from './resize-handle.module.css';
import { clampSize, type ResizeBounds, type ResizeOptions, useResizeDrag } from './use-resize-drag';

const KEY_STEP_PX = 20;

interface ResizeHandleProps extends ResizeOptions {
  label: string;
  size: number;
  onResize(size: number): void;
  /** A double click and Home return to `default`. */
  bounds: ResizeBounds & { default: number };
  className?: string;
}

/** The gap beside a panel, which resizes it by mouse and by arrow keys. */
export function ResizeHandle({
  label,
  size,
  onResize,
  bounds,
  axis = 'x',
  direction = 1,
  className,
}: ResizeHandleProps) {
  const { dragging, onResizeStart } = useResizeDrag(size, onResize, bounds, { axis, direction });

  function handleKey(event: KeyboardEvent) {
    const [back, forth] = axis === 'x' ? ['ArrowLeft', 'ArrowRight'] : ['ArrowUp', 'ArrowDown'];
    // The sign of `direction` flips both arrows at once. With size 300 and direction -1 the step
    // is -20, so ArrowLeft asks for 300 - (-20) = 320 and the panel grows to the left.
    const step = KEY_STEP_PX * direction;
    const wanted = { [back]: size - step, [forth]: size + step, Home: bounds.default }[event.key];
    // Other keys, and the arrows of the other axis, keep their ordinary effect in the browser.
    if (wanted === undefined) return;
    event.preventDefault();
    onResize(clampSize(wanted, bounds));
  }

  return (
    // biome-ignore lint/a11y/useSemanticElements: a rule cannot be moved.
    <div
      role="separator"
      tabIndex={0}
      title="Drag to resize · double-click to reset"
      aria-label={label}
      aria-orientation={axis === 'x' ? 'vertical' : 'horizontal'}
      aria-valuenow={size}
      aria-valuemin={bounds.min}
      aria-valuemax={bounds.max}
      className={classes(styles.resizeHandle, className)}
      data-dragging={dragging || undefined}
      onMouseDown={onResizeStart}
      onDoubleClick={() => onResize(bounds.default)}
      onKeyDown={handleKey}
    />
  );
}
