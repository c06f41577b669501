// What stands in the slots of views that do not exist yet.

import { useEffect } from 'react';
import { toast } from '#ui/state';

/** Closes itself at once: left open unseen, an overlay would keep Escape from stopping a turn. */
export function overlayNotBuilt(what: string, close: () => void) {
  return function NotBuilt() {
    useEffect(() => {
      toast.info(`${what} is not built yet`);
      close();
    }, []);
    return null;
  };
}
