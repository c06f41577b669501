/*
 * Shows a reply's reasoning under a header that folds, with its length in characters beside the
 * label.
 */
import { Orbit } from 'lucide-react';
import { memo, useState } from 'react';
import { Badge, Icon, Pre, SectionHeader } from '#ui/kit';
import styles from './reasoning-block.module.css';

interface ReasoningBlockProps {
  content?: string;
  isThinking?: boolean;
}

/** Open while the model thinks, until the user opens or closes it for the first time. */
export const ReasoningBlock = memo(function ReasoningBlock({ content = '', isThinking = false }: ReasoningBlockProps) {
  // Undefined means that the user has not chosen yet. A choice of false must stay distinct from
  // that, hence ?? below: a block closed by hand stays closed while thinking goes on.
  const [chosen, setChosen] = useState<boolean>();
  const expanded = chosen ?? isThinking;
  // While thinking, the header appears even before the first text arrives.
  if (!content && !isThinking) return null;
  return (
    <div className={styles.reasoning}>
      <SectionHeader
        expanded={expanded}
        onToggle={setChosen}
        label={
          <span className="inline" data-gap="6">
            <Icon icon={Orbit} size="sm" className={isThinking ? 'pulse' : undefined} />
            Reasoning
            {isThinking && <Badge tone="accent">thinking…</Badge>}
          </span>
        }
        trailing={<span className="caption">{`${content.length} ${content.length === 1 ? 'char' : 'chars'}`}</span>}
      />
      {expanded && content && <Pre className={styles.text}>{content}</Pre>}
    </div>
  );
});
