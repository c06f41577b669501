/*
 * Turns a stored message into what the transcript shows, by role. A prompt is searched for a fork
 * seed, a wake-up line and attached files, and the long parts are folded. An answer is split into
 * reasoning and body, then shown with its cards, buttons and footer.
 */
import { memo, useState } from 'react';
import type { Message } from '#bridge';
import { Badge, classes, Pre, SectionHeader, StatusDot } from '#ui/kit';
import { DocumentCardRow } from '../artifacts/document-card';
import { VisualizationCardRow } from '../artifacts/visualization-card';
import { MarkdownRenderer } from '../markdown/markdown-renderer';
import { ReasoningBlock } from '../reasoning/reasoning-block';
import { parseSeedContext, parseWakeupContent, type SeedContext, splitAnswer, splitAttachments } from './content';
import styles from './message.module.css';
import { MessageActions } from './message-actions';
import { MessageFooter } from './message-footer';

/**
 * `memo` compares the `message` by reference, so a changed message must arrive as a new object to
 * be drawn again.
 */
export const MessageBubble = memo(function MessageBubble({ message }: { message: Message }) {
  if (message.role === 'tool') return null;
  return message.role === 'user' ? <Prompt message={message} /> : <Answer message={message} />;
});

/**
 * A seed takes the place of the prompt text. Otherwise the text is shown, without its first line
 * if that announced a wake-up.
 */
function Prompt({ message }: { message: Message }) {
  const seed = parseSeedContext(message.content);
  const wakeup = parseWakeupContent(message.content);
  return (
    <article className={classes(styles.message, styles.prompt)}>
      <div className={classes('stack', styles.bubble)} data-gap="4">
        {wakeup && <WakeupPill reason={wakeup.reason} />}
        {seed ? <SeedContextChip seed={seed} /> : <PromptText text={wakeup?.body ?? message.content} />}
      </div>
      <MessageFooter message={message} />
    </article>
  );
}

/**
 * The index can serve as key because the parts come from the text in a fixed order.
 */
function PromptText({ text }: { text: string }) {
  return splitAttachments(text).map(({ label, body }, index) =>
    label ? (
      <Folded key={index} label={label} body={body} />
    ) : (
      <p key={index} dir="auto">
        {body}
      </p>
    ),
  );
}

function WakeupPill({ reason }: { reason?: string }) {
  return (
    <Badge className={styles.wakeup} title={reason}>
      <StatusDot tone="accent" />
      <span className="truncate">{reason ? `Scheduled wake-up: ${reason}` : 'Scheduled wake-up'}</span>
    </Badge>
  );
}

function SeedContextChip({ seed: { kind, fromMessageId, body } }: { seed: SeedContext }) {
  // A kind `block` with the message id `1-abcdefgh` reads "Seeded from block: 1-abcdef". A missing
  // or empty kind becomes "context".
  const label = `Seeded from ${kind || 'context'}${fromMessageId ? `: ${fromMessageId.slice(0, 8)}` : ''}`;
  return <Folded label={label} body={body} />;
}

/**
 * Starts closed and mounts the body only while open, so the full text of an attached file costs
 * nothing until it is asked for.
 */
function Folded({ label, body }: { label: string; body: string }) {
  const [open, setOpen] = useState(false);
  return (
    <>
      <SectionHeader label={label} trailing={open ? 'Hide' : 'Show'} expanded={open} onToggle={setOpen} />
      {open && <Pre>{body}</Pre>}
    </>
  );
}

function Answer({ message }: { message: Message }) {
  const { id, content, documents, artifacts } = message;
  const { reasoning, body } = splitAnswer(content, message.reasoning);
  // A body of nothing but white space counts as no text.
  const hasText = body.trim() !== '';
  // A round that only called tools has nothing to copy, fork or pin.
  if (!hasText && !documents?.length && !artifacts?.length) return <ReasoningBlock content={reasoning} />;
  // An answer may have cards and an empty body. The copy button then falls back to the raw
  // content.
  return (
    <article className={styles.message}>
      <ReasoningBlock content={reasoning} />
      <div className="stack" data-gap="12">
        {hasText && <MarkdownRenderer content={body} sourceMessageId={id} />}
        <DocumentCardRow documents={documents} />
        <VisualizationCardRow visualizations={artifacts} />
      </div>
      <div className={classes('inline', styles.below)}>
        <MessageActions message={message} content={body || content} />
        <MessageFooter message={message} />
      </div>
    </article>
  );
}
