import { X } from 'lucide-react';
import { type ReactNode, type SyntheticEvent, useId } from 'react';
import { IconButton } from '../controls/button';
import { classes } from '../styling';
import styles from './dialog.module.css';
import { Modal, type ModalProps } from './modal';

interface DialogProps extends Omit<ModalProps, 'onSubmit'> {
  /** Also the dialog's name. Without a title, give `aria-label`. */
  title?: ReactNode;
  /** Shows a cross with this name beside the title. */
  closeLabel?: string;
  /** The buttons, the main action last. */
  footer?: ReactNode;
  /** The buttons share the whole width. */
  stretchFooter?: boolean;
  /** The body takes the dialog's whole height as a flex column, so that one child can scroll by itself. */
  fill?: boolean;
  /** Makes the dialog a form, which Enter in a field or a button of type "submit" sends. */
  onSubmit?(): void;
}

export function Dialog({ title, closeLabel, footer, stretchFooter, fill, onSubmit, children, ...modal }: DialogProps) {
  const titleId = useId();

  function submit(event: SyntheticEvent) {
    event.preventDefault();
    if (event.target === event.currentTarget) onSubmit?.();
  }

  const content = (
    <>
      <div className={classes(fill ? styles.filling : 'stack', styles.body)}>
        {title && (
          <div className={styles.header}>
            <h1 id={titleId} className={styles.title}>
              {title}
            </h1>
            {closeLabel && (
              <IconButton
                icon={X}
                label={closeLabel}
                className={styles.close}
                disabled={!modal.onClose}
                onClick={() => modal.onClose?.()}
              />
            )}
          </div>
        )}
        {children}
      </div>
      {footer && (
        <div className={styles.footer} data-stretch={stretchFooter || undefined}>
          {footer}
        </div>
      )}
    </>
  );

  return (
    <Modal aria-labelledby={title && !modal['aria-label'] ? titleId : undefined} {...modal}>
      {onSubmit ? (
        <form className={styles.form} noValidate onSubmit={submit}>
          {content}
        </form>
      ) : (
        content
      )}
    </Modal>
  );
}
