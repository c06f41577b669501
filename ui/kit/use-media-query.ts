import { useCallback, useSyncExternalStore } from 'react';

/** In a window this narrow, the sidebar and the right panel are drawers. */
export const NARROW_VIEWPORT_QUERY = '(max-width: 960px)';

export function useMediaQuery(query: string): boolean {
  const subscribe = useCallback(
    (onChange: () => void) => {
      const list = matchMedia(query);
      list.addEventListener('change', onChange);
      return () => list.removeEventListener('change', onChange);
    },
    [query],
  );
  return useSyncExternalStore(subscribe, () => matchMedia(query).matches);
}
