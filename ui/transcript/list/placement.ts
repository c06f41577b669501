import type { Chapter, Message } from '#bridge';
import type { InlineNotice } from '#ui/state';

/** What stands between two messages. */
export interface Markers {
  chapters: Chapter[];
  notices: InlineNotice[];
}

/** By the id of the message that they precede. Those that are newer than every message have the key `undefined`. */
export type PlacedMarkers = Map<string | undefined, Markers>;

/** At the very time of a message, a chapter goes before it and a notice after it. The chapters come sorted. */
export function placeMarkers(messages: Message[], { chapters, notices }: Markers): PlacedMarkers {
  const placed: PlacedMarkers = new Map();

  function beforeFirst(isLater: (message: Message) => boolean): Markers {
    const id = messages.find(isLater)?.id;
    const markers = placed.get(id) ?? { chapters: [], notices: [] };
    placed.set(id, markers);
    return markers;
  }

  for (const chapter of chapters) beforeFirst(({ timestamp }) => timestamp >= chapter.createdAt).chapters.push(chapter);
  for (const notice of notices.toSorted((a, b) => a.ts - b.ts)) {
    beforeFirst(({ timestamp }) => timestamp > notice.ts).notices.push(notice);
  }
  return placed;
}
