/*
 * Shows two sets of live figures from the chat store: one for the answer now streaming, one for
 * the whole conversation. Both estimate tokens from text length through estimateTokens, so they
 * are approximations and not the provider's count. The first also uses a ticking clock to tell how
 * long the stream has run and been silent.
 */
import { useMemo } from 'react';
import type { MessageRole, StreamVitals } from '#bridge';
import { classes, formatCount, formatElapsed, StatusDot, type Tone, useNow } from '#ui/kit';
import { useChatStore } from '#ui/state';
import styles from './status.module.css';

/** How long the model has been answering, and whether it has fallen silent. */
export function StreamStatusLine() {
  const startedAt = useChatStore((state) => state.streamStartedAt);
  const content = useChatStore((state) => state.streamingContent);
  const reasoning = useChatStore((state) => state.streamingReasoning);
  const vitals = useChatStore((state) => state.streamingVitals);
  const now = useNow(1000, startedAt !== null);
  if (startedAt === null) return null;

  const tokens = estimateTokens(content) + estimateTokens(reasoning);
  const silence = vitals && describeSilence(vitals, now);
  return (
    <p className={styles.figures}>
      <StatusDot tone="accent" pulse />
      {formatElapsed(Math.max(0, now - startedAt))} · {reasoning && !content ? 'thinking' : 'streaming'} · ~
      {tokens.toLocaleString()} tokens
      {silence && (
        <>
          {' · '}
          <span className="toned" data-tone={silence.tone}>
            {silence.label}
          </span>
        </>
      )}
    </p>
  );
}

/**
 * The limits depend on whether a chunk has arrived. A silence of 25 seconds is an error while the
 * first chunk is awaited, but still a warning between chunks. The first five seconds of waiting
 * are not reported at all.
 */
function describeSilence({ lastChunkAt, attemptElapsedMs }: StreamVitals, now: number) {
  const hasChunk = lastChunkAt > 0;
  if (!hasChunk && attemptElapsedMs <= 5000) return null;
  // The clock ticks once a second, so a chunk can be newer than now; the floor hides the negative
  // gap. Before the first chunk the figure comes from the vitals, not from the clock.
  const silentMs = hasChunk ? Math.max(0, now - lastChunkAt) : attemptElapsedMs;
  const seconds = Math.floor(silentMs / 1000);
  const label = hasChunk ? `${seconds}s since last chunk` : `waiting for first chunk (${seconds}s)`;
  let tone: Tone = silentMs > 10_000 ? 'warning' : 'muted';
  if (silentMs > (hasChunk ? 30_000 : 20_000)) tone = 'error';
  return { label, tone };
}

export function TokenTicker() {
  const messages = useChatStore((state) => state.messages);
  // The estimate is made inside the selector, so a chunk too small to change the number causes no
  // re-render.
  const streamed = useChatStore((state) => estimateTokens(state.streamingContent));
  // Summing all messages is kept apart from the streamed text, so it is redone when the messages
  // change and not as the answer grows.
  const stored = useMemo(() => {
    const tokensOf = (role: MessageRole) =>
      messages.reduce((sum, message) => sum + (message.role === role ? estimateTokens(message.content) : 0), 0);
    return { input: tokensOf('user'), output: tokensOf('assistant') };
  }, [messages]);
  const output = stored.output + streamed;
  const total = stored.input + output;
  if (total === 0) return null;
  return (
    <p className={classes(styles.figures, 'push')}>
      <span title="Estimated user input tokens this conversation">↑ {formatCount(stored.input, 2)}</span>
      <span title="Estimated assistant output tokens this conversation">↓ {formatCount(output, 2)}</span>·
      <span title="Estimated total tokens this conversation">Σ {formatCount(total, 2)} tokens</span>
    </p>
  );
}

function estimateTokens(text: string): number {
  // Assumes about four characters to a token. Any non-empty text counts as at least 1: a single
  // character would otherwise round to 0, and ten characters give 3.
  return text ? Math.max(1, Math.round(text.length / 4)) : 0;
}
