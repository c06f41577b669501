/*
 * Folds the messages that a compression replaced behind one header. The content of `message`
 * supplies both the count in the label and the summary, which stands above the folded messages
 * once the pill is open.
 */
import { type ReactNode, useState } from 'react';
import type { Message } from '#bridge';
import { Card, Pre, SectionHeader } from '#ui/kit';
import styles from './notices.module.css';
import { countCompressedMessages, extractSummary } from './summary';

/** The children are the folded messages. They are mounted only while the pill is open. */
export function CompressedRegionPill({ message, children }: { message: Message; children: ReactNode }) {
  const [open, setOpen] = useState(false);
  // A count of 0 gives a label without a number.
  const count = countCompressedMessages(message.content);
  return (
    <Card density="flush" className={styles.region}>
      <SectionHeader
        label={count > 0 ? `${count} earlier messages compressed` : 'Earlier messages compressed'}
        trailing={open ? 'hide' : 'show'}
        expanded={open}
        onToggle={setOpen}
      />
      {open && (
        <div className={styles.folded}>
          <Pre className={styles.summary}>{extractSummary(message.content)}</Pre>
          {children}
        </div>
      )}
    </Card>
  );
}
