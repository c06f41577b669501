import { event, request } from '../declare';

export const windowControls = {
  minimize: request<[]>('window:minimize', 0),
  maximizeToggle: request<[]>('window:maximizeToggle', 0),
  close: request<[]>('window:close', 0),
  isMaximized: request<[]>('window:isMaximized', 0),
  reload: request<[]>('window:reload', 0),
  toggleDevTools: request<[]>('window:toggleDevTools', 0),
  onMaximizedChanged: event<boolean>('window:maximizedChanged'),
};
