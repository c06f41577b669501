import type { AppWindow } from './contract';

/** Puts the window before the user, be it hidden, minimized or covered. */
export function revealWindow(window: AppWindow): void {
  if (window.isMinimized()) window.restore();
  window.show();
  window.focus();
}
