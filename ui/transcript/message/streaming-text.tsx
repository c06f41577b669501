import { CodeXml, Orbit } from 'lucide-react';
import { classes, Icon } from '#ui/kit';
import { MarkdownRenderer } from '../markdown/markdown-renderer';
import { THINK_OPEN } from '../reasoning/parse-reasoning';
import { ReasoningBlock } from '../reasoning/reasoning-block';
import { splitAnswer } from './content';
import styles from './message.module.css';

/** The answer that is being written. Its text stands exactly where that of the stored answer will. */
export function StreamingText({ content, reasoning }: { content: string; reasoning: string }) {
  // Half a think tag is no text yet.
  const mayBecomeTag = content.length < THINK_OPEN.length && THINK_OPEN.startsWith(content.trimStart());
  if (mayBecomeTag && !reasoning) return <Icon icon={Orbit} tone="accent" label="Thinking" className="pulse" />;
  const split = splitAnswer(content, reasoning);
  return (
    <div>
      <ReasoningBlock content={split.reasoning} isThinking={split.isThinking} />
      <MarkdownRenderer content={split.body} streaming />
      <Icon icon={CodeXml} tone="accent" className={classes('pulse', styles.writing)} />
    </div>
  );
}
