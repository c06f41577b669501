interface MemoryShortcut {
  description: string;
  /** The lines below it, which stay in the draft. */
  rest: string;
}

/** A first line of "#" or "# text" asks for a new memory. */
export function detectMemoryShortcut(content: string): MemoryShortcut | null {
  const line = /^#( [^\n]*)?(?:\n|$)/.exec(content);
  return line && { description: line[1]?.trim() ?? '', rest: content.slice(line[0].length) };
}
