import { expect, onTestFinished, test, vi } from 'vitest';
import { patchSettings, setKey } from '#services/settings';
import { useDesktop } from '#tests/desktop';
import { answerOf, status, useInternet } from '#tests/internet';
import { network } from '../net/network';
import { financeQuoteTool } from './finance';
import { sportsLookupTool } from './sports';
import { timeLookupTool } from './time';
import { weatherLookupTool } from './weather';

useDesktop();
const internet = useInternet();
/**
 * One key for Finnhub, Alpha Vantage and OpenWeather. It is expected in the requests, and as
 * [redacted] wherever a service repeats it in a message.
 */
const KEY = 'K3Y0123456789';
/**
 * Needs at least one request before it is called.
 */
const lastUrl = () => internet.requests.at(-1)!.url;
const weather = (location: string, units?: string) => answerOf(weatherLookupTool, { location, units });

test('a quote from Finnhub', async () => {
  // The spaces must be gone from the request, while the capitals appear only in the answer.
  const quote = () => answerOf(financeQuoteTool, { symbol: ' aapl ' });
  setKey('finance:finnhub', KEY);
  const address = `https://finnhub.io/api/v1/quote?symbol=aapl&token=${KEY}`;
  // The change is computed: 110 - 100 = 10, which is 10% of 100. The high of 111.126 is rounded to
  // 111.13, and the null low becomes n/a.
  internet.serve(address, { c: 110, pc: 100, o: 101, h: 111.126, l: null });
  expect(await quote()).toBe(
    'AAPL: $110.00 (Δ 10.00 / 10.00%) [open $101.00 high $111.13 low $n/a prev $100.00] — Source: finnhub.io',
  );
  // With a previous close of 0 there is nothing to divide by, so the percentage is n/a while the
  // change is still given.
  internet.serve(address, { c: 110, pc: 0 });
  expect(await quote()).toContain('(Δ 110.00 / n/a%)');
  // A price of 0 is read as an unknown symbol, not as a quote.
  internet.serve(address, { c: 0 });
  expect(await quote()).toMatch(/^Error: finance_quote \(finnhub\) — no data for symbol "aapl"\. /);
});

test('a quote from Alpha Vantage, whose notice of a limit quotes the key', async () => {
  const quote = () => answerOf(financeQuoteTool, { symbol: 'IBM', provider: 'alphavantage' });
  setKey('finance:alphavantage', KEY);
  const address = `https://www.alphavantage.co/query?function=GLOBAL_QUOTE&symbol=IBM&apikey=${KEY}`;
  // This service sends its numbers as text. The change is taken from the reply and not computed: 5
  // - 4 would give 1, but the answer shows the -1.00 that was served.
  const day = { '02. open': '1', '03. high': '2', '04. low': '3', '08. previous close': '4' };
  internet.serve(address, {
    'Global Quote': { ...day, '05. price': '5', '09. change': '-1', '10. change percent': '-0.5%' },
  });
  expect(await quote()).toBe(
    'IBM: $5.00 (Δ -1.00 / -0.50%) [open $1.00 high $2.00 low $3.00 prev $4.00] — Source: alphavantage.co',
  );
  // The key stands in the message twice, so replacing only its first occurrence would fail here.
  internet.serve(address, { Information: `Your key ${KEY} is spent (${KEY}).` });
  expect(await quote()).toBe('Error: finance_quote (alphavantage) — Your key [redacted] is spent ([redacted]).');
});

test('weather from Open-Meteo, by name or by coordinates', async () => {
  const current = { temperature_2m: 7.26, relative_humidity_2m: 81, weather_code: 56, wind_speed_10m: 12 };
  internet.serve('https://api.open-meteo.com/v1/forecast', { current });
  // Any place but Oslo gets a reply without results.
  internet.serve('https://geocoding-api', {});
  internet.serve('https://geocoding-api.open-meteo.com/v1/search?name=Oslo&count=1', {
    results: [{ name: 'Oslo', admin1: '', country: 'Norway', latitude: 59.9, longitude: 10.7 }],
  });
  // The empty region is left out, with no stray comma, and 7.26 is rounded to 7.3.
  expect(await weather('Oslo')).toBe(
    'Oslo, Norway: 7.3°C, Rain, humidity 81%, wind 12.0 km/h. — Source: open-meteo.com',
  );
  // The served number stays 7.3, since the units are asked of the service and not converted
  // afterwards.
  expect(await weather('51.5, -0.12', 'imperial')).toMatch(/^51.5, -0.12: 7.3°F, .* mph\./);
  expect(lastUrl()).toMatch(/\?latitude=51.5&longitude=-0.12&.*=fahrenheit&wind_speed_unit=mph$/);
  // A latitude of 95 is out of range, and "5," lacks its second number, which must not pass as 0.
  // Both are then looked up as place names, and none is found.
  for (const noPair of ['95,10', '5,']) expect(await weather(noPair)).toContain(`could not geocode "${noPair}"`);
});

test('weather from OpenWeather, by name or by coordinates', async () => {
  patchSettings({ currentInfo: { weatherProvider: 'openweather' } });
  setKey('weather:openweather', KEY);
  const place = { name: 'Oslo', sys: { country: 'NO' } };
  internet.serve('https://', {
    ...place,
    weather: [{ main: 'Snow' }],
    main: { temp: -2, humidity: 90 },
    wind: { speed: 3 },
  });
  expect(await weather('Oslo')).toBe(
    'Oslo, NO: -2.0°C, Snow, humidity 90%, wind 3.0 m/s. — Source: openweathermap.org',
  );
  expect(lastUrl()).toBe(`https://api.openweathermap.org/data/2.5/weather?q=Oslo&units=metric&appid=${KEY}`);
  // Latitude 0 is a real coordinate and must not be taken for a missing one.
  await weather('0, 10.7');
  expect(lastUrl()).toContain('?lat=0&lon=10.7&units=');

  internet.serve('https://', { cod: '429', message: `${KEY} is blocked` });
  expect(await weather('Oslo')).toBe('Error: weather_lookup (openweather) — [redacted] is blocked.');
  // Without a message from the service, the answer falls back to the HTTP status.
  internet.serve('https://', status(401));
  expect(await weather('Oslo')).toBe('Error: weather_lookup (openweather) HTTP 401 Unauthorized');
});

test.each([
  ['team', 'Arsenal [EPL] (Soccer) · formed 1892. — Source: thesportsdb.com'],
  ['league', 'League: EPL — England. — Source: thesportsdb.com'],
  ['last', 'Last event for Arsenal: A vs B on 2020-01-02 15:00 @ Park — A: 2 · B: 0. — Source: thesportsdb.com'],
  [undefined, 'Error: sports_lookup — no upcoming events for "Arsenal".'],
])('sports, kind %s', async (kind, answer) => {
  const api = 'https://www.thesportsdb.com/api/v1/json/123';
  const team = { idTeam: '7', strTeam: 'Arsenal', strLeague: 'EPL', strSport: 'Soccer', intFormedYear: '1892' };
  // The scores come as text and as a number, and the 0 has to be shown, not dropped as empty.
  const match = { strHomeTeam: 'A', strAwayTeam: 'B', intHomeScore: '2', intAwayScore: 0 };
  // The search for "ars" yields the full name and the id 7, which the requests for events use. The
  // null stadium leaves no trace in the answer.
  internet.serve(`${api}/searchteams.php?t=ars`, { teams: [{ ...team, strStadium: null }] });
  internet.serve(`${api}/search_all_leagues.php?s=ars`, { countries: [{ strLeague: 'EPL', strCountry: 'England' }] });
  // No kind means the next events, and null in place of a list is answered as an error.
  internet.serve(`${api}/eventsnext.php?id=7`, { events: null });
  internet.serve(`${api}/eventslast.php?id=7`, {
    results: [{ ...match, dateEvent: '2020-01-02', strTimeLocal: '15:00', strVenue: 'Park' }],
  });
  expect(await answerOf(sportsLookupTool, { query: 'ars', kind })).toBe(answer);
});

test('a silent service runs into the time limit', async () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  // This promise never settles and pays no heed to an abort, so the time limit has to end the wait
  // by itself.
  network.fetch = () => new Promise(() => {});
  // Not awaited yet, because the clock stands still until the next line moves it.
  const answer = weather('1,2');
  await vi.advanceTimersByTimeAsync(15_000);
  expect(await answer).toBe('Error: weather_lookup (open-meteo) Request timed out after 15000ms');
});

test('the time in a zone', async () => {
  // Half past three in the afternoon in UTC is half past midnight of the next day in Tokyo, nine
  // hours ahead.
  vi.setSystemTime('2024-01-15T15:30:45Z');
  onTestFinished(() => void vi.useRealTimers());
  // Digits and separators are those of the machine's locale.
  const clock = (...parts: number[]) =>
    parts.map((part) => part.toLocaleString(undefined, { minimumIntegerDigits: 2 })).join('.');
  const time = (timezone?: string) => answerOf(timeLookupTool, { timezone });
  // No zone means UTC. The dots that clock puts between the parts match whatever separator the
  // locale uses.
  expect(await time()).toMatch(new RegExp(`${clock(15, 30, 45)}.* \\(UTC\\)$`));
  expect(await time(' Asia/Tokyo ')).toMatch(new RegExp(`${clock(0, 30, 45)}.* \\(Asia/Tokyo\\)$`));
  expect(await time('Mars/Base')).toMatch(/^Error: invalid timezone "Mars\/Base" — /);
});
