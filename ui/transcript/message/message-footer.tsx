/*
 * Draws the line under a message with its time, its model and a link that saves the text to
 * memory. Saving shortens the text first, waits for the store and tells the outcome in a toast.
 */
import { useState } from 'react';
import type { Message } from '#bridge';
import { Badge, classes, Link } from '#ui/kit';
import { toast, useMemoryStore, useModelStore } from '#ui/state';
import { truncateForMemory } from './content';
import { formatMessageTime, formatModelIdFallback } from './labels';
import styles from './message.module.css';

/**
 * A message without a stage is not in this list and gets no badge.
 */
const LEGACY_STAGES: Message['stage'][] = ['planner', 'reviewer', 'composer'];

/** Shows while the pointer or the focus is in its message. */
export function MessageFooter({ message: { content, timestamp, model, stage } }: { message: Message }) {
  const [saving, setSaving] = useState(false);

  async function remember() {
    const text = truncateForMemory(content);
    // The link is only marked as disabled, so clicks still arrive while saving and must be turned
    // away here. Blank text is not saved either.
    if (saving || !text) return;
    setSaving(true);
    const entry = await useMemoryStore.getState().addMemory(text);
    setSaving(false);
    if (entry) toast.success('Saved to memory');
    else toast.error('Could not save to memory');
  }

  return (
    <footer className={classes('inline caption', styles.footer)}>
      {formatMessageTime(timestamp)}
      {model && <ModelLabel id={model} />}
      {LEGACY_STAGES.includes(stage) && (
        <Badge title="Written by the retired multi-agent pipeline (pre-v0.14)">Pipeline (legacy)</Badge>
      )}
      {/* A button that is really disabled would drop the focus. */}
      <Link title="Save to memory" aria-disabled={saving} onClick={remember}>
        {saving ? 'Saving…' : 'Remember this'}
      </Link>
    </footer>
  );
}

function ModelLabel({ id }: { id: string }) {
  // A model that is not listed gets a name made from its id: `foo-v2_mini` becomes "Foo V2 Mini".
  const name = useModelStore(({ models }) => models.find((model) => model.id === id)?.name);
  return (
    <span className={classes('truncate', styles.model)} title={id}>
      {name ?? formatModelIdFallback(id)}
    </span>
  );
}
