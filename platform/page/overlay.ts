import type { Bounds } from '#bridge';

/** Above the interface's panels. Its menus, dialogs and notices must stand higher. */
const OVERLAY_Z_INDEX = 10;

/** An element outside the interface's component tree, laid over a region that the interface keeps empty. */
export function createOverlay() {
  const element = document.createElement('div');
  element.hidden = true;
  element.dataset.keyboardScope = 'local';
  element.style.cssText = `position:fixed;width:0;height:0;z-index:${OVERLAY_Z_INDEX}`;

  // A drag that began outside, as on a panel's edge, would lose the pointer to what the overlay shows.
  const follow = ({ buttons, target }: PointerEvent) => {
    element.style.pointerEvents = buttons && !element.contains(target as Node) ? 'none' : '';
  };
  for (const name of ['pointerdown', 'pointermove', 'pointerup'] as const) addEventListener(name, follow, true);

  return {
    element,
    place({ x, y, width, height }: Bounds): void {
      Object.assign(element.style, { left: `${x}px`, top: `${y}px`, width: `${width}px`, height: `${height}px` });
    },
    setVisible(visible: boolean): void {
      if (!element.isConnected) document.documentElement.append(element);
      element.hidden = !visible;
    },
  };
}
