import { X } from 'lucide-react';
import type { ReactNode } from 'react';
import { createPortal } from 'react-dom';
import { IconButton } from '../controls/button';
import styles from './toast.module.css';

const iconByType = { success: 'OK', warning: '!', error: 'X', info: 'i' };
const accentByType = { success: 'success', warning: 'warning', error: 'error', info: 'accent' };

interface ToastProps {
  type: keyof typeof iconByType;
  message: string;
  onDismiss(): void;
}

export function Toast({ type, message, onDismiss }: ToastProps) {
  return (
    <div role="status" aria-live="polite" className={styles.toast} data-tone={accentByType[type]}>
      <span className={styles.glyph} aria-hidden="true">
        {iconByType[type]}
      </span>
      <p>{message}</p>
      <IconButton
        icon={X}
        size="sm"
        label="Dismiss"
        // The focus stays with whatever the user is working in.
        onMouseDown={(event) => event.preventDefault()}
        onClick={() => onDismiss()}
      />
    </div>
  );
}

/** The corner in which toasts stand. It lies above every dialog, and none makes it inert. */
export function ToastStack({ children }: { children: ReactNode }) {
  return createPortal(
    <div className={styles.stack} data-above-overlays>
      {children}
    </div>,
    document.body,
  );
}
