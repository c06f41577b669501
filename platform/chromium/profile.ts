import { chmodSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';

const DARK = 2;

/** Users type API keys here: the browser must not keep them, or send what is typed anywhere. */
const PREFERENCES = {
  credentials_enable_service: false,
  credentials_enable_autosignin: false,
  autofill: { profile_enabled: false, credit_card_enabled: false },
  signin: { allowed: false, allowed_on_next_startup: false },
  translate: { enabled: false },
  spellcheck: { use_spelling_service: false },
  // What the browser paints in a window until the page is there. Only its own theme follows the colour scheme.
  browser: { theme: { color_scheme: DARK, color_scheme2: DARK } },
  extensions: { theme: { system_theme: 0 } },
  // "Normal" keeps the browser from offering to restore pages after it was killed.
  profile: { password_manager_leak_detection: false, exit_type: 'Normal' },
};

const ALLOW = 1;

/**
 * Creates the browser profile, for this user's eyes only, and sets our preferences over the stored ones.
 * `mayNotify` is the origin that may show notifications: granted over the protocol, its frames could as well.
 */
export function prepareProfile(folder: string, mayNotify?: string): void {
  mkdirSync(join(folder, 'Default'), { recursive: true });
  chmodSync(folder, 0o700);
  const file = join(folder, 'Default', 'Preferences');
  const stored = readPreferences(file);
  for (const [name, value] of Object.entries(PREFERENCES)) {
    stored[name] = typeof value === 'object' ? { ...(stored[name] as object), ...value } : value;
  }
  const notifications = mayNotify ? { [`${mayNotify},*`]: { setting: ALLOW } } : {};
  stored.profile = { ...(stored.profile as object), content_settings: { exceptions: { notifications } } };
  writeFileSync(file, JSON.stringify(stored));
}

/** They hold nothing of the user's work, and the browser starts afresh from a damaged file as well. */
function readPreferences(file: string): Record<string, unknown> {
  try {
    return { ...JSON.parse(readFileSync(file, 'utf8')) };
  } catch {
    return {};
  }
}
