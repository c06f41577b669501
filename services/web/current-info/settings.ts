/*
 * Keeps the choice of finance and weather provider and reports whether each chosen provider has
 * the key it needs. The writer and the status report both start from `readCurrentInfoSettings`, so
 * a stored id that is not in the provider lists is replaced by a default before they use it.
 */
import {
  type CurrentInfoProviderStatus,
  type CurrentInfoSettings,
  FINANCE_PROVIDERS,
  WEATHER_PROVIDERS,
} from '#bridge';
import { hasKey, patchSettings, readSetting } from '#services/settings';

/** In the key store. */
export const KEY_NAMES = {
  finnhub: 'finance:finnhub',
  alphavantage: 'finance:alphavantage',
  openweather: 'weather:openweather',
};

export function readCurrentInfoSettings(): CurrentInfoSettings {
  const stored = readSetting('currentInfo');
  return {
    financeProvider: FINANCE_PROVIDERS.find((id) => id === stored.financeProvider) ?? 'finnhub',
    weatherProvider: WEATHER_PROVIDERS.find((id) => id === stored.weatherProvider) ?? 'open-meteo',
  };
}

export function writeCurrentInfoSettings(patch: Partial<CurrentInfoSettings>): void {
  // The merge makes a partial patch whole: changing just the weather provider stores the current
  // finance provider along with it.
  patchSettings({ currentInfo: { ...readCurrentInfoSettings(), ...patch } });
}

export function currentInfoProviderStatus(): CurrentInfoProviderStatus {
  const { financeProvider, weatherProvider } = readCurrentInfoSettings();
  // Without a required key, `hasKey` below is true even though nothing is stored.
  const keyRequired = weatherProvider === 'openweather';
  return {
    finance: { provider: financeProvider, hasKey: hasKey(KEY_NAMES[financeProvider]) },
    weather: { provider: weatherProvider, hasKey: !keyRequired || hasKey(KEY_NAMES.openweather), keyRequired },
    sports: { provider: 'thesportsdb', hasKey: true, keyRequired: false },
  };
}
