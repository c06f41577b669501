/*
 * Restores the main window's placement from the settings and saves it again as the user moves or
 * resizes the window. Reading never trusts the stored value: a malformed one gives way to the
 * default size, and a usable one is fitted to a display that exists now.
 */
import type { Bounds } from '#bridge';
import { type AppWindow, desktop } from '#platform';
import { errorMessage, isRecord } from '#services/base';
import { patchSettings, readSetting } from '#services/settings';

export const MIN_WIDTH = 800;
export const MIN_HEIGHT = 600;
const DEFAULT_BOUNDS = { width: 1280, height: 800 };
const PERSIST_DELAY_MS = 500;

/** Without x and y, the system places the window. */
type Placement = Pick<Bounds, 'width' | 'height'> & Partial<Bounds>;

export function readSavedBounds(): Placement {
  const saved: unknown = readSetting('windowBounds');
  if (!isRecord(saved)) return DEFAULT_BOUNDS;
  // The size is required, but a missing x or y stays undefined.
  const [x, y, width, height] = [saved.x, saved.y, saved.width, saved.height].map((value) =>
    typeof value === 'number' ? Math.round(value) : undefined,
  );
  return width === undefined || height === undefined ? DEFAULT_BOUNDS : clampBoundsToScreen({ x, y, width, height });
}

function clampBoundsToScreen(saved: Placement): Placement {
  const { displays } = desktop();
  // If the saved display is gone, or no position was saved, nothing overlaps and the primary
  // display is used.
  const area = displays.all().find((candidate) => overlaps(saved, candidate)) ?? displays.primary();
  const width = clamp(saved.width, MIN_WIDTH, area.width);
  const height = clamp(saved.height, MIN_HEIGHT, area.height);
  // The position is limited with the width and height already clamped. On a display from 0 to
  // 1920, a window 1280 wide saved at x 1800 moves to 640, where its right edge meets the
  // display's.
  return {
    x: saved.x === undefined ? undefined : clamp(saved.x, area.x, area.x + area.width - width),
    y: saved.y === undefined ? undefined : clamp(saved.y, area.y, area.y + area.height - height),
    width,
    height,
  };
}

function overlaps({ x, y, width, height }: Placement, area: Bounds): boolean {
  if (x === undefined || y === undefined) return false;
  // The comparisons are strict, so a window at x 1920 does not overlap a display that ends there.
  return x + width > area.x && x < area.x + area.width && y + height > area.y && y < area.y + area.height;
}

function clamp(value: number, lowest: number, highest: number): number {
  // The upper limit wins: on a display 700 wide, the width becomes 700 despite the minimum of 800.
  return Math.min(Math.max(value, lowest), highest);
}

/** Saves the last normal placement once a burst of moves and resizes is over, for as long as the window lives. */
export function persistBounds(window: AppWindow): void {
  let pending: NodeJS.Timeout | undefined;
  const schedulePersistBounds = () => {
    // Each event restarts the wait, so a long drag is saved once, 500 ms after its last event.
    clearTimeout(pending);
    pending = setTimeout(saveBounds, PERSIST_DELAY_MS, window);
  };
  window.on('move', schedulePersistBounds);
  window.on('resize', schedulePersistBounds);
  // Otherwise a pending save would ask a closed window for its bounds.
  window.on('closed', () => clearTimeout(pending));
}

function saveBounds(window: AppWindow): void {
  // In these states the last normal placement stays saved.
  if (window.isMinimized() || window.isMaximized() || window.isFullScreen()) return;
  try {
    patchSettings({ windowBounds: window.bounds() });
  } catch (error) {
    // A settings file that cannot be read is left alone, and a placement is not worth a notice.
    console.error('[main] Cannot save the window bounds:', errorMessage(error));
  }
}
