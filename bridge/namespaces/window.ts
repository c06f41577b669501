/*
 * Controls the application window and reports its maximized state.
 */
import { event, request } from '../declare';

/**
 * Read isMaximized once at the start, since onMaximizedChanged tells only of later changes.
 */
export const windowControls = {
  minimize: request<[], null>('window:minimize', 0),
  maximizeToggle: request<[], boolean>('window:maximizeToggle', 0),
  close: request<[], null>('window:close', 0),
  isMaximized: request<[], boolean>('window:isMaximized', 0),
  reload: request<[], null>('window:reload', 0),
  toggleDevTools: request<[], null>('window:toggleDevTools', 0),
  onMaximizedChanged: event<boolean>('window:maximizedChanged'),
};
