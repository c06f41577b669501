// In the address mode every run has a new origin, and so an empty local storage. The back end keeps a copy, by which
// the interface's layout passes from one run to the next.

import { saveStorage } from '../calls';
import type { Link } from '../link';
import { TOKEN_KEY } from './token';

/** Adds the `saved` items that the storage lacks, and reports every change from now on. */
export function keepStorage(link: Link, saved: Record<string, string>): void {
  for (const [key, value] of Object.entries(saved)) {
    if (localStorage.getItem(key) === null) localStorage.setItem(key, value);
  }

  // The browser tells other pages of a change, but not the page that makes it.
  for (const name of ['setItem', 'removeItem', 'clear'] as const) {
    Storage.prototype[name] = new Proxy(Storage.prototype[name], {
      apply(change, storage, args) {
        Reflect.apply(change, storage, args);
        const { [TOKEN_KEY]: _, ...items } = localStorage;
        if (storage === localStorage) link.tell(saveStorage, items);
      },
    }) as () => void;
  }
}
