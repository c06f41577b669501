import { useLayoutEffect } from 'react';
import { NARROW_VIEWPORT_QUERY, useMediaQuery } from '#ui/kit';
import { useUiStore } from '#ui/state';

/**
 * In a narrow window the sidebar and the right panel are drawers over the task. The sidebar's stays shut until it is
 * asked for, and the one that opens shuts the other. When the window widens, the sidebar is as it was before.
 */
export function useDrawers(): void {
  const narrow = useMediaQuery(NARROW_VIEWPORT_QUERY);

  useLayoutEffect(() => {
    if (!narrow) return;
    const { sidebarCollapsed: wasCollapsed, setSidebarCollapsed, setRightPanelCollapsed } = useUiStore.getState();
    setSidebarCollapsed(true);
    const unsubscribe = useUiStore.subscribe((now, before) => {
      if (now.sidebarCollapsed || now.rightPanelCollapsed) return;
      if (before.sidebarCollapsed) setRightPanelCollapsed(true);
      else setSidebarCollapsed(true);
    });
    return () => {
      unsubscribe();
      setSidebarCollapsed(wasCollapsed);
    };
  }, [narrow]);
}
