/** A marker that begins a named section of a task. */
export interface Chapter {
  id: string;
  conversationId: string;
  title: string;
  summary: string | null;
  /** Where it starts: a message, or the tool call that marked it. */
  anchorMessageId: string;
  createdAt: number;
}

export interface ChapterInput {
  conversationId: string;
  title: string;
  summary?: string | null;
  anchorMessageId: string;
}
