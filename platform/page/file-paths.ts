// `getPathForFile` must answer at once, but only the back end can find a path. So the events that bring files are
// held back before the interface sees them, and dispatched again when the paths are known.

import { findHeldPaths, HELD_FILES, UPLOAD } from '../calls';
import type { Link } from '../link';
import { pageToken } from './token';

/** A disk image dropped by mistake must not fill the temporary folder. */
const MAX_UPLOAD_BYTES = 512 * 1024 * 1024;

/** Answers the lookup. A file input must stand in the document, or its event never passes the window. */
export function trackFilePaths(link: Link, inOwnWindow: boolean): (file: File) => string {
  const paths = new WeakMap<File, string>();
  let lastHeld = Promise.resolve();

  function hold(event: Event, files: File[], release: () => void): void {
    event.preventDefault();
    event.stopImmediatePropagation();
    lastHeld = lastHeld.then(async () => {
      const found = await (inOwnWindow
        ? askBrowser(link, files)
        : Promise.all(files.map((file) => upload(file).catch(() => ''))));
      for (const [index, file] of files.entries()) paths.set(file, found[index] ?? '');
      release();
    });
  }

  function onDrop(event: DragEvent): void {
    const { target, dataTransfer } = event;
    if (!event.isTrusted || !dataTransfer?.files.length) return;
    const again = copyOfDrop(event, dataTransfer);
    hold(event, [...dataTransfer.files], () => {
      (target instanceof Node && target.isConnected ? target : document.body).dispatchEvent(again);
    });
  }

  function onChange(event: Event): void {
    const { target } = event;
    if (!event.isTrusted || !(target instanceof HTMLInputElement) || !target.files?.length) return;
    hold(event, [...target.files], () => target.dispatchEvent(new Event('change', { bubbles: true })));
  }

  addEventListener('drop', onDrop, true);
  addEventListener('change', onChange, true);
  return (file) => paths.get(file) ?? '';
}

/** The browser empties a drop's data as soon as its event is over. */
function copyOfDrop(event: DragEvent, data: DataTransfer): DragEvent {
  const dataTransfer = new DataTransfer();
  for (const type of data.types) if (type !== 'Files') dataTransfer.setData(type, data.getData(type));
  for (const file of data.files) dataTransfer.items.add(file);
  const { bubbles, cancelable, composed, clientX, clientY, altKey, ctrlKey, metaKey, shiftKey } = event;
  const pointer = { clientX, clientY, altKey, ctrlKey, metaKey, shiftKey };
  return new DragEvent('drop', { bubbles, cancelable, composed, dataTransfer, ...pointer });
}

async function askBrowser(link: Link, files: File[]): Promise<string[]> {
  Reflect.set(window, HELD_FILES, files);
  const found = await link.call(findHeldPaths, files.length).catch(() => []);
  Reflect.deleteProperty(window, HELD_FILES);
  return found;
}

async function upload(file: File): Promise<string> {
  if (file.size > MAX_UPLOAD_BYTES) return '';
  // A dropped folder passes for a file, on some systems for an empty one, until it is read.
  await (file.size === 0 ? file : file.slice(0, 1)).arrayBuffer();
  const headers = { [UPLOAD.nameHeader]: encodeURIComponent(file.name) };
  const response = await fetch(`${UPLOAD.path}?${pageToken()}`, { method: 'POST', headers, body: file });
  return response.ok ? response.text() : '';
}
