/*
 * Serves the settings channels for finance, weather and sports lookups. A choice is validated,
 * written to the settings and followed by its key change, and the reply is a fresh snapshot of
 * settings and status. The test channel runs the real lookup tool with a fixed question and
 * reports whether it threw.
 */
import {
  CURRENT_INFO_KINDS,
  type CurrentInfoKind,
  type CurrentInfoSnapshot,
  type CurrentInfoTestResult,
  currentInfo,
  FINANCE_PROVIDERS,
  WEATHER_PROVIDERS,
} from '#bridge';
import { errorMessage, handle, oneOf, trimmedText } from '#services/base';
import { deleteKey, setKey } from '#services/settings';
import { financeQuoteTool } from '../current-info/finance';
import {
  currentInfoProviderStatus,
  KEY_NAMES,
  readCurrentInfoSettings,
  writeCurrentInfoSettings,
} from '../current-info/settings';
import { sportsLookupTool } from '../current-info/sports';
import { weatherLookupTool } from '../current-info/weather';

const TEST_LOOKUPS = {
  finance: () => financeQuoteTool.handler({ symbol: 'AAPL' }, {}),
  weather: () => weatherLookupTool.handler({ location: 'London' }, {}),
  sports: () => sportsLookupTool.handler({ query: 'Arsenal', kind: 'team' }, {}),
};

export function registerCurrentInfoHandlers(): void {
  handle(currentInfo.setProvider, (kind, provider, options?) => {
    setProvider(kindOf(kind), provider, options?.apiKey);
    return snapshot();
  });
  handle(currentInfo.getProvider, (kind?) => {
    const { settings, status } = snapshot();
    // A kind narrows only the status; the settings come back whole either way.
    return kind ? { kind, settings, status: status[kindOf(kind)] } : { settings, status };
  });
  handle(currentInfo.test, (kind) => testCurrentInfoProvider(kindOf(kind)));
}

/**
 * Sports matches neither branch, so such a call writes nothing.
 */
function setProvider(kind: CurrentInfoKind, provider: string, apiKey?: string | null): void {
  if (kind === 'finance') {
    // An unknown name throws here, before the settings or a key are touched.
    const financeProvider = oneOf(FINANCE_PROVIDERS, provider, 'finance provider');
    writeCurrentInfoSettings({ financeProvider });
    changeKey(KEY_NAMES[financeProvider], apiKey);
  } else if (kind === 'weather') {
    const weatherProvider = oneOf(WEATHER_PROVIDERS, provider, 'weather provider');
    writeCurrentInfoSettings({ weatherProvider });
    if (weatherProvider === 'openweather') changeKey(KEY_NAMES.openweather, apiKey);
  }
}

/**
 * Null deletes the key, while a missing or blank one leaves the stored key alone. Otherwise the
 * trimmed text is stored, so ' w ' becomes 'w'.
 */
function changeKey(name: string, apiKey?: string | null): void {
  if (apiKey === null) deleteKey(name);
  else if (trimmedText(apiKey)) setKey(name, trimmedText(apiKey));
}

async function testCurrentInfoProvider(kind: CurrentInfoKind): Promise<CurrentInfoTestResult> {
  try {
    // The answer is dropped, since only a throw counts as failure.
    await TEST_LOOKUPS[kind]();
    return { ok: true };
  } catch (error) {
    return { ok: false, reason: errorMessage(error) };
  }
}

function snapshot(): CurrentInfoSnapshot {
  return { settings: readCurrentInfoSettings(), status: currentInfoProviderStatus() };
}

function kindOf(kind: string): CurrentInfoKind {
  return oneOf(CURRENT_INFO_KINDS, kind, 'kind');
}
