/*
 * Reports the current weather for a place through one of two providers. Both askers return the
 * same `Weather` record, so differences in field names and wind units end there and `describe` can
 * print either. Open-Meteo is asked by coordinates, so a place name costs an extra geocoding
 * request; OpenWeather is sent the name or the coordinates, but needs a key. The provider does the
 * conversion of units, so the same `units` value must reach both the asker and `describe`, or the
 * numbers would carry the wrong labels.
 */
import { asString, fieldsOf, nativeTool, trimmedText } from '#services/base';
import { objectSchema } from '#services/tools';
import { firstText, recordsOf } from '../net/hosted';
import { fetchJsonWithTimeout, fmtNum, withKey } from './lookup';
import { readCurrentInfoSettings } from './settings';

/**
 * These words also go to OpenWeather unchanged, as the value of its `units` parameter.
 */
type Units = 'metric' | 'imperial';

interface Weather {
  place: string;
  /**
   * Figures stay `unknown` as they came in the reply; `fmtNum` prints n/a for one that is not a
   * number.
   */
  temperature: unknown;
  condition: string;
  humidity: unknown;
  wind: unknown;
  /**
   * The providers differ only in metric wind speed, km/h against m/s. In imperial units both
   * answer in mph, and this field is ignored.
   */
  metricWindUnit: string;
  source: string;
}

/** The WMO weather interpretation codes. */
const CONDITIONS: [first: number, last: number, label: string][] = [
  [0, 0, 'Clear'],
  [1, 3, 'Partly cloudy'],
  [45, 48, 'Fog'],
  [51, 67, 'Rain'],
  [71, 77, 'Snow'],
  [80, 82, 'Showers'],
  [95, 99, 'Thunderstorm'],
];

export const weatherLookupTool = nativeTool<{ location: string; units?: Units }>(
  {
    name: 'weather_lookup',
    title: 'Weather lookup',
    description:
      'Get current weather for a location (city, "lat,lon", or place name). Default provider is Open-Meteo (no key required). OpenWeatherMap is supported when configured. Returns temperature, condition, humidity, and wind with the source.',
    inputSchema: objectSchema(
      {
        location: { type: 'string', description: 'City name, place, or "lat,lon" pair.' },
        units: {
          type: 'string',
          enum: ['metric', 'imperial'],
          description: 'Optional unit system. Defaults to metric.',
        },
      },
      ['location'],
    ),
    risks: ['network', 'read'],
    requiresApproval: false,
    parallelizable: true,
  },
  async (args, { signal }) => {
    const location = trimmedText(args.location);
    if (!location) {
      return 'Error: weather_lookup requires a non-empty "location" argument (city, "lat,lon", or place name).';
    }
    const units = args.units ?? 'metric';
    if (readCurrentInfoSettings().weatherProvider === 'open-meteo') {
      return describe(await askOpenMeteo(location, units, signal), units);
    }
    // `describe` runs inside the callback because `withKey` expects the finished text, from which
    // it removes the key.
    return withKey('weather_lookup', 'openweather', async (key) =>
      describe(await askOpenWeather(location, units, key, signal), units),
    );
  },
);

function describe({ place, temperature, condition, humidity, wind, metricWindUnit, source }: Weather, units: Units) {
  // In metric units a temperature of 21.37 prints as "21.4°C".
  const [degrees, speed] = units === 'metric' ? ['°C', metricWindUnit] : ['°F', 'mph'];
  const air = `humidity ${fmtNum(humidity, 0)}%, wind ${fmtNum(wind, 1)} ${speed}`;
  return `${place}: ${fmtNum(temperature, 1)}${degrees}, ${condition}, ${air}. — Source: ${source}`;
}

async function askOpenMeteo(location: string, units: Units, signal?: AbortSignal): Promise<Weather> {
  const asker = 'weather_lookup (open-meteo)';
  const pair = parseLatLon(location);
  // Coordinates skip the geocoding request, and the text as given then serves as the name of the
  // place.
  const { place, lat, lon } = pair ? { ...pair, place: location } : await geocode(location, signal);
  const query = {
    latitude: lat,
    longitude: lon,
    current: 'temperature_2m,relative_humidity_2m,weather_code,wind_speed_10m',
    temperature_unit: units === 'metric' ? 'celsius' : 'fahrenheit',
    wind_speed_unit: units === 'metric' ? 'kmh' : 'mph',
  };
  const reply = await fetchJsonWithTimeout(asker, 'https://api.open-meteo.com/v1/forecast', query, signal);
  const current = fieldsOf(reply.current);
  // Temperature is the one figure the answer cannot do without. Missing humidity or wind prints as
  // n/a, and a missing code as "Unknown".
  if (typeof current.temperature_2m !== 'number') throw new Error(`${asker} — no current observation for ${place}.`);
  return {
    place,
    temperature: current.temperature_2m,
    condition: wmoCodeLabel(current.weather_code),
    humidity: current.relative_humidity_2m,
    wind: current.wind_speed_10m,
    metricWindUnit: 'km/h',
    source: 'open-meteo.com',
  };
}

async function geocode(location: string, signal?: AbortSignal) {
  const asker = 'weather_lookup (open-meteo geocoding)';
  const address = 'https://geocoding-api.open-meteo.com/v1/search';
  const { results } = await fetchJsonWithTimeout(asker, address, { name: location, count: 1 }, signal);
  // The empty record lets a search without results fail the same check as a result without
  // coordinates.
  const { latitude: lat, longitude: lon, name, admin1, country } = recordsOf(results)[0] ?? {};
  if (typeof lat !== 'number' || typeof lon !== 'number') {
    throw new Error(`weather_lookup — could not geocode "${location}". Try a more specific name or "lat,lon".`);
  }
  return { lat, lon, place: placeName(name, admin1, country) || location };
}

async function askOpenWeather(location: string, units: Units, appid: string, signal?: AbortSignal): Promise<Weather> {
  const asker = 'weather_lookup (openweather)';
  // "48.85,2.35" is sent as `lat` and `lon`, while "Paris" is sent as `q`.
  const query = { ...(parseLatLon(location) ?? { q: location }), units, appid };
  const reply = await fetchJsonWithTimeout(asker, 'https://api.openweathermap.org/data/2.5/weather', query, signal);
  // The body can carry a status of its own in `cod`. `Number` accepts it as a number or as text,
  // and a reply without it counts as 200.
  if (Object.keys(reply).length === 0 || Number(reply.cod ?? 200) !== 200) {
    throw new Error(`${asker} — ${firstText(reply.message, 'unknown error')}.`);
  }
  const sky = recordsOf(reply.weather)[0];
  return {
    place: placeName(reply.name, fieldsOf(reply.sys).country) || location,
    temperature: fieldsOf(reply.main).temp,
    condition: firstText(sky?.description, sky?.main, 'unknown'),
    humidity: fieldsOf(reply.main).humidity,
    wind: fieldsOf(reply.wind).speed,
    metricWindUnit: 'm/s',
    source: 'openweathermap.org',
  };
}

function parseLatLon(text: string): { lat: number; lon: number } | undefined {
  const parts = text.split(',');
  // `Number` reads a blank as 0.
  if (parts.length !== 2 || parts.some((part) => !part.trim())) return undefined;
  const [lat, lon] = [Number(parts[0]), Number(parts[1])];
  // Anything else is treated as a place name. "London, UK" has two parts but gives NaN, which
  // fails both comparisons, and "95,10" fails because its latitude is out of range.
  return Math.abs(lat) <= 90 && Math.abs(lon) <= 180 ? { lat, lon } : undefined;
}

/**
 * Both ends of a range belong to it: 61 lies in 51 to 67 and gives "Rain". A code between the
 * ranges, such as 50, gives "Unknown".
 */
function wmoCodeLabel(code: unknown): string {
  return (
    CONDITIONS.find(([first, last]) => typeof code === 'number' && code >= first && code <= last)?.[2] ?? 'Unknown'
  );
}

/**
 * Leaves out missing parts, so no stray comma appears. When none is left the result is empty,
 * which is why both callers fall back to the location as given.
 */
function placeName(...parts: unknown[]): string {
  return parts.filter(asString).join(', ');
}
