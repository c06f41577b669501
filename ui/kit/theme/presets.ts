/** The colours of a theme, each as #rrggbb. `bgPrimary` is the style variable `--bg-primary`, and so on. */
export interface ThemeTokens {
  /**
   * The base of a ladder: in each preset's dark colours, bgPrimary, bgSecondary, bgTertiary and
   * border grow lighter in that order, as #0d0d0d, #161616, #1f1f1f and #2a2a2a do in
   * `oskavel-default`. Derived light colours start from white instead.
   */
  bgPrimary: string;
  bgSecondary: string;
  bgTertiary: string;
  border: string;
  textPrimary: string;
  textSecondary: string;
  textMuted: string;
  /**
   * The one token that is computed with, so it needs all six digits: `channelsOf` reads pairs at
   * 0, 2 and 4, and a short `#fff` would give 255, 15 and NaN. The derived light accent, accentDim
   * and bgTertiary come from it, and in both modes `--accent-foreground`, which is therefore no
   * token.
   */
  accent: string;
  /**
   * A literal in dark mode, not computed: `oskavel-default` and `tolvane-blue` share #1a3a5c
   * though their accents differ.
   */
  accentDim: string;
  success: string;
  warning: string;
  error: string;
  codeBg: string;
  /**
   * A shade darker than bgPrimary in the dark colours, except in `tolvane-blue`, where the two are
   * equal.
   */
  appBg: string;
  /**
   * Equals bgSecondary in the dark colours of every preset but `tolvane-blue`, so a change to one
   * usually needs the same change to the other.
   */
  panelBg: string;
}

/**
 * Plain data, which `getPreset` finds and `getActiveTokens` reduces to the colours of one mode.
 */
export interface ThemePreset {
  /**
   * Must be unique and stay the same: `getPreset` compares it exactly and takes the first match,
   * so a choice stored under a renamed id falls back to `tolvane-blue`. It also becomes
   * `data-theme-preset` on the root element.
   */
  id: string;
  /**
   * Need not resemble the id: `tolvane-blue` is called "Oskavel Blue". Look presets up by id.
   */
  name: string;
  /** The palette that the preset was drawn from. */
  source: string;
  /** Five colours of that palette. */
  swatch: string[];
  /** The colours of dark mode. */
  tokens: ThemeTokens;
  /** Without them, the colours of light mode are derived from the accent. */
  lightTokens?: ThemeTokens;
}

/**
 * The tuple type promises at least one preset, so that `THEME_PRESETS[0]` can end the fallbacks of
 * `getPreset` without being undefined. The first entry is not the usual default: that is
 * `tolvane-blue`, found by its id wherever it stands. No preset here has `lightTokens`, so light
 * mode is derived for all of them.
 */
export const THEME_PRESETS: [ThemePreset, ...ThemePreset[]] = [
  {
    id: 'oskavel-default',
    name: 'Oskavel Default',
    source: 'Dark terminal-adjacent base',
    swatch: ['#0d0d0d', '#1f1f1f', '#4a9eff', '#e8e8e8', '#3d9e60'],
    tokens: {
      bgPrimary: '#0d0d0d',
      bgSecondary: '#161616',
      bgTertiary: '#1f1f1f',
      border: '#2a2a2a',
      textPrimary: '#e8e8e8',
      textSecondary: '#888888',
      textMuted: '#898989',
      accent: '#4a9eff',
      accentDim: '#1a3a5c',
      success: '#3d9e60',
      warning: '#c47a2a',
      error: '#d26767',
      codeBg: '#111111',
      appBg: '#090909',
      panelBg: '#161616',
    },
  },
  {
    id: 'tolvane-blue',
    name: 'Oskavel Blue',
    source: 'Tolvane Blue 3',
    swatch: ['#eff3ff', '#bdd7e7', '#6baed6', '#3182bd', '#08519c'],
    tokens: {
      bgPrimary: '#17191c',
      bgSecondary: '#202429',
      bgTertiary: '#272c32',
      border: '#363c44',
      textPrimary: '#e9ebef',
      textSecondary: '#c2c7d0',
      textMuted: '#a5acb7',
      accent: '#96c7fa',
      accentDim: '#1a3a5c',
      success: '#4ba56b',
      warning: '#c9853b',
      error: '#d77979',
      codeBg: '#16191d',
      appBg: '#17191c',
      panelBg: '#1d2024',
    },
  },
  {
    id: 'tolvane-ember',
    name: 'Oskavel Ember',
    source: 'Tolvane Orange 1',
    swatch: ['#c65a18', '#f36f20', '#f7975e', '#fbc09b', '#fdd4ba'],
    tokens: {
      bgPrimary: '#100c0a',
      bgSecondary: '#1a1410',
      bgTertiary: '#241a14',
      border: '#2e221a',
      textPrimary: '#f0e8e0',
      textSecondary: '#9a8878',
      textMuted: '#8e837b',
      accent: '#f36f20',
      accentDim: '#4a2810',
      success: '#3d9e60',
      warning: '#f7975e',
      error: '#d16565',
      codeBg: '#130f0d',
      appBg: '#0b0807',
      panelBg: '#1a1410',
    },
  },
  {
    id: 'oskavel-mint',
    name: 'Oskavel Mint',
    source: 'Forest + mint, kelly green accent',
    swatch: ['#0e2818', '#1a5a2c', '#4cbb17', '#9ad99a', '#d4f0c8'],
    tokens: {
      bgPrimary: '#07140d',
      bgSecondary: '#0e1f15',
      bgTertiary: '#162c20',
      border: '#1f3a28',
      textPrimary: '#d8f0d8',
      textSecondary: '#7aa890',
      textMuted: '#81948a',
      accent: '#4cbb17',
      accentDim: '#1c4218',
      success: '#43a165',
      warning: '#c78135',
      error: '#d57373',
      codeBg: '#0a180f',
      appBg: '#050e09',
      panelBg: '#0e1f15',
    },
  },
  {
    id: 'oskavel-earth',
    name: 'Oskavel Earth',
    source: 'Brown + tan + beige, mahogany accent',
    swatch: ['#3d1e0e', '#7a3818', '#8b3a1a', '#c9a075', '#e8d5b0'],
    tokens: {
      bgPrimary: '#110a07',
      bgSecondary: '#1c130e',
      bgTertiary: '#281c14',
      border: '#3a281c',
      textPrimary: '#e8d5b8',
      textSecondary: '#b0987a',
      textMuted: '#90867a',
      accent: '#b17b66',
      accentDim: '#3a1808',
      success: '#3d9e60',
      warning: '#c47a2a',
      error: '#d26767',
      codeBg: '#14100a',
      appBg: '#0c0705',
      panelBg: '#1c130e',
    },
  },
  {
    id: 'tolvane-magma',
    name: 'Oskavel Magma',
    source: 'Tolvane Magma',
    swatch: ['#481793', '#b233b9', '#ff57a5', '#ffae85', '#ffffd1'],
    tokens: {
      bgPrimary: '#0a0814',
      bgSecondary: '#110f1c',
      bgTertiary: '#1a1828',
      border: '#25223a',
      textPrimary: '#f0e0ec',
      textSecondary: '#9080a0',
      textMuted: '#8a8192',
      accent: '#ff57a5',
      accentDim: '#5c1c48',
      success: '#3d9e60',
      warning: '#ffae85',
      error: '#d06161',
      codeBg: '#0d0a18',
      appBg: '#07060e',
      panelBg: '#110f1c',
    },
  },
  {
    id: 'tolvane-viridis',
    name: 'Oskavel Viridis',
    source: 'Tolvane Viridis',
    swatch: ['#6058be', '#419ecb', '#2cdcc6', '#6fff99', '#ffff37'],
    tokens: {
      bgPrimary: '#08110e',
      bgSecondary: '#0e1a17',
      bgTertiary: '#162624',
      border: '#1f3030',
      textPrimary: '#e0f0ec',
      textSecondary: '#7898a0',
      textMuted: '#818f8f',
      accent: '#2cdcc6',
      accentDim: '#105550',
      success: '#3d9e60',
      warning: '#c47a2a',
      error: '#d36d6d',
      codeBg: '#0a1410',
      appBg: '#060c0a',
      panelBg: '#0e1a17',
    },
  },
  {
    id: 'oskavel-drab',
    name: 'Oskavel Drab',
    source: 'Olive + mustard + khaki, mocha accent',
    swatch: ['#3a3018', '#5a4828', '#a67c52', '#c4b48a', '#d4a017'],
    tokens: {
      bgPrimary: '#14110a',
      bgSecondary: '#1e1a12',
      bgTertiary: '#2a241a',
      border: '#382f22',
      textPrimary: '#e8dcb8',
      textSecondary: '#a09478',
      textMuted: '#948d7f',
      accent: '#ad8660',
      accentDim: '#3d2e1d',
      success: '#819535',
      warning: '#d4a017',
      error: '#d46f6f',
      codeBg: '#18140d',
      appBg: '#0e0c07',
      panelBg: '#1e1a12',
    },
  },
];
