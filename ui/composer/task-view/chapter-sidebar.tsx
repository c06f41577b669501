import { useEffect, useState } from 'react';
import { Card, ListRow, NARROW_VIEWPORT_QUERY, SectionHeader } from '#ui/kit';
import { useChaptersStore } from '#ui/state';
import { scrollToChapter } from '#ui/transcript';
import styles from './chapters.module.css';

/** It also loads the chapters, for the jumper and for the dividers in the transcript. */
export function ChapterSidebar({ taskId }: { taskId: string }) {
  const chapters = useChaptersStore((state) => state.chapters);
  // It floats over the transcript, so it must be able to get out of the way. In a narrow window it begins so.
  const [isExpanded, setExpanded] = useState(() => !matchMedia(NARROW_VIEWPORT_QUERY).matches);
  useEffect(() => {
    const { loadForConversation, applyMarked } = useChaptersStore.getState();
    void loadForConversation(taskId);
    return window.api.session.onChapterMarked(applyMarked);
  }, [taskId]);
  if (chapters.length === 0) return null;

  return (
    <Card as="nav" aria-label="Session chapters" density="flush" className={styles.sidebar}>
      <SectionHeader label="Chapters" trailing={chapters.length} expanded={isExpanded} onToggle={setExpanded} />
      <div className={styles.list} hidden={!isExpanded}>
        {chapters.map(({ id, title, summary }) => (
          <ListRow key={id} size="sm" label={title} title={summary ?? title} onClick={() => scrollToChapter(id)} />
        ))}
      </div>
    </Card>
  );
}
