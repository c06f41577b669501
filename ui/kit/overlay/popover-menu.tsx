/*
 * Shows a floating element beside an anchor for as long as its owner says it is open. Opening
 * mounts it and closing unmounts it, so listeners, position and focus are set up in effects and
 * undone in their cleanups. It never closes itself: Escape and a press outside only call
 * `onClose`, and the owner must then change `open`. Keys take two paths, Escape and the arrows
 * through a capturing window listener, Tab through the element's own handler.
 */
import { type ComponentProps, type RefObject, useEffect, useEffectEvent, useLayoutEffect, useRef } from 'react';
import { claimKey, takesKey } from '../keys';
import { classes } from '../styling';
import { wrapTab } from './focus';
import styles from './popover-menu.module.css';
import { computePosition, type PopoverAlign } from './position';
import { escapeTopOverlay, keepOverlayKeys, liesInOrAbove, OverlayPortal, useOverlay } from './stack';

type ElementRef = RefObject<HTMLElement | null>;

/**
 * `style` is left out because placement writes `top` and `left` straight onto the element.
 */
interface PopoverProps extends Omit<ComponentProps<'div'>, 'ref' | 'role' | 'style'> {
  onClose(): void;
  anchorRef: ElementRef;
  align?: PopoverAlign;
  width?: number | string;
  minWidth?: number | string;
  /** "dialog" is for a popover that holds content, and perhaps a menu among it. */
  role?: 'menu' | 'listbox' | 'dialog';
  ariaLabel?: string;
}

/**
 * Radio and checkbox rows are not named, but match as buttons. An element that fits several parts
 * is still returned once, in document order.
 */
const ITEMS =
  ':is([role="menuitem"], [role="option"]):not([aria-disabled="true"]), input:not(:disabled), button:not(:disabled)';

/** The elements of a popover that the arrow keys move between. */
function focusableItems(popover: Element): HTMLElement[] {
  return [...popover.querySelectorAll<HTMLElement>(ITEMS)];
}

/** A menu, or any other content, that floats beside its anchor. */
export function PopoverMenu({ open, ...popover }: PopoverProps & { open: boolean }) {
  return open ? <Popover {...popover} /> : null;
}

function Popover({
  onClose,
  anchorRef,
  align = 'bottom-start',
  width,
  minWidth,
  role = 'menu',
  ariaLabel,
  autoFocus = true,
  className,
  onKeyDown,
  ...rest
}: PopoverProps) {
  const ref = useRef<HTMLDivElement>(null);
  const { isTop, level, zIndex } = useOverlay(ref, {
    layer: 'popover',
    // The focus goes back first, even if it was outside the popover. The cleanup on unmounting
    // then finds it gone and leaves it alone.
    onEscape() {
      anchorRef.current?.focus();
      onClose();
    },
  });
  usePlacement(ref, anchorRef, align);
  usePopoverFocus(ref, anchorRef, autoFocus);

  // A press on the anchor is left to the anchor's own click, which toggles. A press in a submenu
  // counts as inside, though it lies elsewhere in the DOM.
  const onPress = useEffectEvent((event: MouseEvent) => {
    const target = event.target as Node;
    if (!anchorRef.current?.contains(target) && !liesInOrAbove(ref, target)) onClose();
  });
  // Only the top overlay reacts, so a menu is silent while its submenu is open. A listbox gets no
  // arrow keys from here.
  const onKey = useEffectEvent((event: KeyboardEvent) => {
    if (!isTop || !ref.current) return;
    escapeTopOverlay(event);
    if (ref.current.matches('[role="menu"], :has([role="menu"])')) followArrow(event, ref.current);
  });
  useEffect(() => {
    const listening = new AbortController();
    const options = { capture: true, signal: listening.signal };
    addEventListener('mousedown', (event) => onPress(event), options);
    addEventListener('keydown', (event) => onKey(event), options);
    return () => listening.abort();
  }, []);

  return (
    <OverlayPortal level={level}>
      {/* biome-ignore lint/a11y: the linter cannot see that the role is always an interactive one. */}
      <div
        ref={ref}
        role={role}
        aria-label={ariaLabel}
        aria-orientation={role === 'dialog' ? undefined : 'vertical'}
        tabIndex={-1}
        className={classes(styles.popover, className)}
        style={{ width, minWidth, zIndex }}
        data-align={align}
        onKeyDown={(event) => {
          // React events bubble through portals, so keys from a submenu arrive here too and are
          // dropped. The caller's handler runs first and can keep Tab from wrapping by preventing
          // its default.
          if (!event.currentTarget.contains(event.target as Node)) return;
          onKeyDown?.(event);
          wrapTab(event);
          keepOverlayKeys(event);
        }}
        {...rest}
      />
    </OverlayPortal>
  );
}

function usePlacement(ref: ElementRef, anchorRef: ElementRef, align: PopoverAlign): void {
  useLayoutEffect(() => {
    const popover = ref.current;
    if (!popover) return;
    const place = () => {
      if (!anchorRef.current) return;
      // The bounding box would be that of the opening animation.
      const size = { width: popover.offsetWidth, height: popover.offsetHeight };
      const { top, left } = computePosition(anchorRef.current.getBoundingClientRect(), size, align);
      Object.assign(popover.style, { top: `${top}px`, left: `${left}px` });
    };
    place();
    const growth = new ResizeObserver(place);
    growth.observe(popover);
    // A window that turns narrow is drawn anew only after this event, and the anchor moves then.
    const placeSoon = () => requestAnimationFrame(place);
    addEventListener('resize', placeSoon);
    // Scroll events of inner elements do not bubble, so only capturing hears them.
    addEventListener('scroll', place, true);
    return () => {
      growth.disconnect();
      removeEventListener('resize', placeSoon);
      removeEventListener('scroll', place, true);
    };
  }, [ref, anchorRef, align]);
}

function usePopoverFocus(ref: ElementRef, anchorRef: ElementRef, autoFocus: boolean): void {
  useLayoutEffect(() => {
    const popover = ref.current;
    if (!popover) return;
    const hasFocus = () => popover.contains(document.activeElement);
    // By now the commit's layout effects have run, and a focus that one of them set inside is
    // kept.
    queueMicrotask(() => {
      if (autoFocus && !hasFocus()) (focusableItems(popover)[0] ?? popover).focus();
    });
    return () => {
      if (hasFocus()) anchorRef.current?.focus();
    };
  }, [ref, anchorRef, autoFocus]);
}

function followArrow(event: KeyboardEvent, popover: Element): void {
  if ((event.key !== 'ArrowDown' && event.key !== 'ArrowUp') || !takesKey(event)) return;
  const items = focusableItems(popover);
  // With no items the key is not claimed.
  if (items.length === 0) return;
  claimKey(event);
  const index = items.indexOf(document.activeElement as HTMLElement);
  // With three items, Down from 2 gives 3 % 3 = 0, and Up from 0 gives -1, the last. When no item
  // has the focus, the index is -1: Down gives the first, and `Math.max` makes Up give the last
  // instead of the one before it.
  items.at(event.key === 'ArrowDown' ? (index + 1) % items.length : Math.max(index, 0) - 1)?.focus();
}
