/*
 * Finds a preset by id, picks or derives its colours for a mode, and writes them to the root
 * element as style variables. Only `applyThemePreset` touches the document; the lookup and the
 * derivation are pure.
 */
import { accentForeground, shadeToward, tintToward } from './colours';
import { THEME_PRESETS, type ThemePreset, type ThemeTokens } from './presets';

type ThemeMode = 'dark' | 'light';

const DEFAULT_PRESET_ID = 'tolvane-blue';
const DEFAULT_THEME_MODE: ThemeMode = 'dark';

/** An unknown id, as another version may have stored it, gives the default preset. */
export function getPreset(id: string): ThemePreset {
  const find = (wanted: string) => THEME_PRESETS.find((preset) => preset.id === wanted);
  return find(id) ?? find(DEFAULT_PRESET_ID) ?? THEME_PRESETS[0];
}

export function getActiveTokens(preset: ThemePreset, mode: ThemeMode): ThemeTokens {
  return mode === 'light' ? (preset.lightTokens ?? buildLightTokens(preset.tokens)) : preset.tokens;
}

function buildLightTokens({ accent }: ThemeTokens): ThemeTokens {
  // Only the accent varies between presets here. For #96c7fa, red is 150: the accent gets 150 ×
  // 0.55 = 82.5, rounded to 83 or 53 in hex, which makes #536d8a.
  return {
    bgPrimary: '#ffffff',
    bgSecondary: '#fafafa',
    bgTertiary: tintToward(accent, 0.94),
    border: '#d4d7dc',
    textPrimary: '#202124',
    textSecondary: '#414a55',
    textMuted: '#59636d',
    accent: shadeToward(accent, 0.45),
    accentDim: tintToward(accent, 0.88),
    success: '#237a3d',
    warning: '#875b00',
    error: '#b42318',
    codeBg: '#f3f4f6',
    appBg: '#ffffff',
    panelBg: '#f4f4f5',
  };
}

/** Writes the preset's colours onto the document, where every style reads them. */
export function applyThemePreset(preset: ThemePreset, mode: ThemeMode = DEFAULT_THEME_MODE): void {
  if (typeof document === 'undefined') return;
  const { style, dataset } = document.documentElement;
  const tokens = getActiveTokens(preset, mode);
  for (const [token, colour] of Object.entries(tokens)) {
    // Puts a hyphen before each capital, then lowers the case: `bgPrimary` becomes `--bg-primary`.
    // Renaming a token therefore renames its style variable.
    if (colour) style.setProperty(`--${token.replace(/[A-Z]/g, '-$&').toLowerCase()}`, colour);
  }
  style.setProperty('--accent-foreground', accentForeground(tokens.accent));
  dataset.themePreset = preset.id;
  dataset.themeMode = mode;
  // Makes the browser's own controls and scrollbars follow the mode.
  style.colorScheme = mode;
}
