import { DEFAULT_APP_SETTINGS, type Fields, type KnownSettings } from '#bridge';
import { readSettings } from './settings-file';

/** The settings that "settings:get" leaves out until they are stored. */
const UNLISTED_DEFAULTS = {
  debugTrace: false,
  /** Empty until a connection mode was chosen. */
  githubMode: '',
  windowBounds: {} as Fields,
  /** By provider id. */
  providerBaseUrlOverrides: {} as Fields,
  customProviders: [] as Fields[],
  webTools: {} as Fields,
  currentInfo: {} as Fields,
  imageGen: {} as Fields,
  deepResearch: {} as Fields,
  rag: {} as Fields,
};

type Settings = KnownSettings & typeof UNLISTED_DEFAULTS;

const DEFAULTS: Settings = { ...DEFAULT_APP_SETTINGS, ...UNLISTED_DEFAULTS };

/**
 * One setting, or its default when the stored value is missing or of another kind. People edit the file by hand,
 * so the caller still checks ranges, choices and what a list or record holds.
 */
export function readSetting<Name extends keyof Settings>(name: Name): Settings[Name] {
  const stored = readSettings()[name];
  return kindOf(stored) === kindOf(DEFAULTS[name]) ? (stored as Settings[Name]) : DEFAULTS[name];
}

function kindOf(value: unknown): string {
  if (Array.isArray(value)) return 'list';
  const isUnusable = value === null || (typeof value === 'number' && !Number.isFinite(value));
  return isUnusable ? 'none' : typeof value;
}
