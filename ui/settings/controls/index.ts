// What the pages of the settings dialog share.

export { changeSettingsKey } from './change-settings-key';
export { ListState } from './list-state';
export { LoadFailure } from './load-failure';
export { NumberField, NumberRow } from './number-field';
export { type NumberRule, wholeNumber } from './number-rules';
export { FieldGrid, SettingsPage, SwitchRow } from './page';
export { SecretField } from './secret-field';
export { ExternalLink, type Outcome, OutcomeLine, StatusCard } from './status-card';
export { type Action, type Change, useAction } from './use-action';
export { useLoaded } from './use-loaded';
export { updateSettings, useSetting } from './use-setting';
export { useTest } from './use-test';
