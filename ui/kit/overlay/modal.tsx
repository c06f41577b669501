import { type ComponentProps, type KeyboardEvent, type MouseEvent, useImperativeHandle, useRef } from 'react';
import { classes } from '../styling';
import { containDialogTab, useDialogFocus } from './focus';
import styles from './modal.module.css';
import { keepOverlayKeys, type Layer, OverlayPortal, useOverlay } from './stack';

export interface ModalProps extends Omit<ComponentProps<'div'>, 'title'> {
  /** Called for Escape and for a click on the backdrop. Without it, neither does anything. */
  onClose?(): void;
  closeOnBackdrop?: boolean;
  layer?: Layer;
  /** "top" is for palettes, "left" and "right" for drawers, "fill" for a view over the whole window. */
  placement?: 'center' | 'top' | 'left' | 'right' | 'fill';
  width?: number | string;
}

/** An empty modal surface over a dimmed window. It is open for as long as it is mounted. */
export function Modal({
  onClose,
  closeOnBackdrop = true,
  layer = 'dialog',
  placement = 'center',
  width,
  ref,
  className,
  style,
  onKeyDown,
  ...rest
}: ModalProps) {
  const backdrop = useRef<HTMLDivElement>(null);
  const dialog = useRef<HTMLDivElement>(null);
  const pressedBackdrop = useRef(false);
  // In this order, the page is no longer inert when the focus returns to it.
  const { level, zIndex } = useOverlay(backdrop, { layer, modal: true, onEscape: close });
  useDialogFocus(dialog, true);
  useImperativeHandle(ref, () => dialog.current as HTMLDivElement, []);

  function close() {
    if (!onClose) return;
    // A field that saves when it is left hears nothing once React has removed it.
    dialog.current?.focus();
    onClose();
  }

  function press(event: MouseEvent) {
    const onBackdrop = event.target === event.currentTarget;
    pressedBackdrop.current = onBackdrop && event.button === 0;
    // The focus stays where it is.
    if (onBackdrop) event.preventDefault();
  }

  // A text selection that begins in the dialog and ends outside is no wish to close it.
  function release(event: MouseEvent) {
    if (closeOnBackdrop && pressedBackdrop.current && event.target === event.currentTarget) close();
    pressedBackdrop.current = false;
  }

  function handleKey(event: KeyboardEvent<HTMLDivElement>) {
    if (!event.currentTarget.contains(event.target as Node)) return;
    onKeyDown?.(event);
    containDialogTab(event);
    if (!event.isPropagationStopped()) keepOverlayKeys(event);
  }

  return (
    <OverlayPortal level={level}>
      {/* biome-ignore lint/a11y/noStaticElementInteractions: the keyboard closes the dialog with Escape. */}
      <div ref={backdrop} className={styles.backdrop} style={{ zIndex }} onMouseDown={press} onMouseUp={release}>
        <div
          ref={dialog}
          role="dialog"
          aria-modal="true"
          tabIndex={-1}
          className={classes(styles.modal, className)}
          style={{ width, ...style }}
          data-placement={placement}
          data-layer={layer}
          onKeyDown={handleKey}
          {...rest}
        />
      </div>
    </OverlayPortal>
  );
}
