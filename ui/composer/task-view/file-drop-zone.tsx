/*
 * Listens on the window for file drags, covers the view with a hint while one is over it, and
 * attaches what is dropped to the open task. The listeners are registered once and drive a depth
 * counter, which alone decides whether the overlay is drawn. A drop resets the counter, and its
 * files are turned into paths, processed through the bridge and added to the chat store.
 */
import { useEffect, useState } from 'react';
import { request, toast, useChatStore } from '#ui/state';
import styles from './file-drop-zone.module.css';

const NOTICE_MS = 8000;

/** Files dropped anywhere on the window are attached to the draft. */
export function FileDropZone() {
  // Crossing into a child element raises an enter and a leave, so they are counted.
  const [depth, setDepth] = useState(0);

  useEffect(() => {
    const listening = new AbortController();
    function onFiles(type: 'dragenter' | 'dragover' | 'dragleave' | 'drop', handle: (data: DataTransfer) => void) {
      // Drags without files, such as selected text, pass through untouched. For files the default
      // must be cancelled, or the browser would refuse the drop or open the file itself.
      const listener = (event: DragEvent) => {
        if (!event.dataTransfer?.types.includes('Files')) return;
        event.preventDefault();
        handle(event.dataTransfer);
      };
      window.addEventListener(type, listener, { signal: listening.signal });
    }
    onFiles('dragenter', () => setDepth((depth) => depth + 1));
    // The floor keeps an unmatched leave from making the depth negative, which would hide the
    // overlay at the next enter.
    onFiles('dragleave', () => setDepth((depth) => Math.max(0, depth - 1)));
    onFiles('dragover', (data) => {
      data.dropEffect = 'copy';
    });
    onFiles('drop', (data) => {
      // A drop raises no dragleave, so the count has to be cleared here.
      setDepth(0);
      if (data.files.length > 0) void attachDropped([...data.files]);
    });
    return () => listening.abort();
  }, []);

  if (depth === 0) return null;
  return (
    <div className={styles.overlay}>
      <h2>Drop files to attach</h2>
      <p className="hint">.txt .md .py .js .ts .html .css .json .csv .pdf · images</p>
      <p className="hint">100 MB per file · 250 MB total</p>
    </div>
  );
}

async function attachDropped(files: File[]): Promise<void> {
  const paths = files.map(window.api.files.getPathForFile);
  // One file without a path rejects the whole drop, before the processing flag is set.
  if (paths.includes('')) {
    toast.error('Could not read the dropped file paths. Use Add file to select these files.', NOTICE_MS);
    return;
  }
  // The owner is fixed before the await, so switching tasks meanwhile does not send the files to
  // another draft.
  const { activeConversationId: owner, setAttachmentsProcessing, addAttachments } = useChatStore.getState();
  setAttachmentsProcessing(true, owner);
  const answer = await request(window.api.files.process(paths, owner ?? undefined));
  if (answer.success) addAttachments(answer.data, owner);
  else toast.error(`${answer.error} Use Add file to select files outside this project.`, NOTICE_MS);
  setAttachmentsProcessing(false, owner);
}
