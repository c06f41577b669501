/*
 * Pins the light colours that are computed from each preset's accent, and the fallback for an id
 * that no preset has.
 */
import { expect, test } from 'vitest';
import { accentForeground } from './colours';
import { getActiveTokens, getPreset } from './theme';

test.each([
  ['oskavel-default', '#f4f9ff', '#29578c', '#e9f3ff'],
  ['tolvane-blue', '#f9fcff', '#536d8a', '#f2f8fe'],
  ['tolvane-ember', '#fef6f2', '#863d12', '#feeee4'],
  ['oskavel-mint', '#f4fbf1', '#2a670d', '#eaf7e3'],
  ['oskavel-earth', '#faf7f6', '#614438', '#f6efed'],
  ['tolvane-magma', '#fff5fa', '#8c305b', '#ffebf4'],
  ['tolvane-viridis', '#f2fdfc', '#18796d', '#e6fbf8'],
  ['oskavel-drab', '#faf8f5', '#5f4a35', '#f5f0ec'],
])('the light colours of %s come from its accent', (id, bgTertiary, accent, accentDim) => {
  const preset = getPreset(id);
  // Only the three computed tokens are compared; the other light colours are constants.
  expect(getActiveTokens(preset, 'light')).toMatchObject({ bgTertiary, accent, accentDim });
  // Dark accents carry dark text; the darkened light accents carry white.
  expect([accentForeground(preset.tokens.accent), accentForeground(accent)]).toEqual(['#111111', '#ffffff']);
});

test('an unknown id gives the default preset', () => {
  expect(getPreset('from-another-version').id).toBe('tolvane-blue');
});
