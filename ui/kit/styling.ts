/** What a colour means. As `data-tone` it sets `--tone`, `--tone-text`, `--tone-fill` and `--tone-line`. */
export type Tone = 'muted' | 'accent' | 'success' | 'warning' | 'error' | 'info' | 'secret';

/** Joins class names and leaves out what is not one. */
export function classes(...names: (string | false | null | undefined)[]): string {
  return names.filter(Boolean).join(' ');
}

/** A text that may be cut with an ellipsis is its own tooltip. */
export function tooltipOf(content: unknown): string | undefined {
  return typeof content === 'string' ? content : undefined;
}
