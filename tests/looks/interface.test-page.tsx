// The real interface. The test can change its colours without a reload, and reach what no control opens.

import '../../ui/main';

export { applyThemePreset, confirmAction, getPreset } from '#ui/kit';
export * from '#ui/state';
