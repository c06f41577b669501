import type { Off } from '#bridge';

const listeners = new Set<() => void>();

export function onRevealTranscript(listener: () => void): Off {
  listeners.add(listener);
  return () => void listeners.delete(listener);
}

/** Makes the transcript mount every row that it still holds back. */
export function revealTranscript(): void {
  for (const listener of listeners) listener();
}
