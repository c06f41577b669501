export { SettingsDialog } from './dialog/settings-dialog';
