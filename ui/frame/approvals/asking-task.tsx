import { useEffect, useState } from 'react';
import { request, useChatStore } from '#ui/state';

/** Says who asks: the dialog shows the requests of every task, whichever is open. */
export function AskingTask({ id, className }: { id?: string; className?: string }) {
  const title = useTaskTitle(id);
  const text = id ? `Task: ${title ?? id}` : 'Background work';
  return (
    <p className={className} title={text}>
      {text}
    </p>
  );
}

/** A task that was made in the background a moment ago is not in the list yet. */
function useTaskTitle(id?: string) {
  const listed = useChatStore((chat) => chat.conversations).find((task) => task.id === id);
  const [fetched, setFetched] = useState<string | null>();
  useEffect(() => {
    if (!id || listed) return;
    void request(window.api.conversation.get(id)).then((task) => task.success && setFetched(task.data.title));
  }, [id, listed]);
  return listed?.title ?? fetched;
}
