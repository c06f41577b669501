/*
 * Answers a stock or crypto quote as one line of text. The tool settles on a provider, `withKey`
 * supplies that provider's key, and one of two askers turns the provider's own reply into a
 * `Quote` for `describe` to print. An asker throws when the reply holds no price. Other figures
 * may be missing: one that is no finite number is printed as n/a and does not spoil the rest of
 * the line.
 */
import { FINANCE_PROVIDERS, type FinanceProvider } from '#bridge';
import { fieldsOf, nativeTool, trimmedText } from '#services/base';
import { objectSchema } from '#services/tools';
import { firstText } from '../net/hosted';
import { fetchJsonWithTimeout, fmtNum, withKey } from './lookup';
import { readCurrentInfoSettings } from './settings';

/** A figure that is no number is shown as missing. */
type Quote = Record<'price' | 'change' | 'percent' | 'open' | 'high' | 'low' | 'previous', unknown> & {
  source: string;
};

export const financeQuoteTool = nativeTool<{ symbol: string; provider?: FinanceProvider }>(
  {
    name: 'finance_quote',
    title: 'Finance quote',
    description:
      'Look up a current stock or crypto quote by symbol (e.g. "AAPL", "MSFT", "BTC-USD"). Returns price, change, open/high/low and the source. The provider defaults to the user-configured Finnhub or Alpha Vantage; name "provider" to override it. Returns "Error: ..." when no provider key is configured.',
    inputSchema: objectSchema(
      {
        symbol: { type: 'string', description: 'Ticker symbol, e.g. "AAPL" or "BTC-USD".' },
        provider: {
          type: 'string',
          enum: FINANCE_PROVIDERS,
          description: 'Optional override of the configured provider.',
        },
      },
      ['symbol'],
    ),
    risks: ['network', 'read'],
    requiresApproval: false,
    parallelizable: true,
  },
  (args, { signal }) => {
    const symbol = trimmedText(args.symbol);
    if (!symbol) return 'Error: finance_quote requires a non-empty "symbol" argument (e.g. "AAPL").';
    const provider = args.provider ?? readCurrentInfoSettings().financeProvider;
    // Whatever is not Finnhub goes to Alpha Vantage, so a third entry in `FINANCE_PROVIDERS` would
    // need a branch of its own here.
    const ask = provider === 'finnhub' ? askFinnhub : askAlphaVantage;
    return withKey('finance_quote', provider, async (key) => describe(symbol, await ask(symbol, key, signal)));
  },
);

/**
 * The figures must arrive as real numbers, because `fmtNum` prints even the text "12.5" as n/a.
 * Upper case is for display; the provider gets the symbol as it was typed.
 */
function describe(symbol: string, { price, change, percent, open, high, low, previous, source }: Quote): string {
  const day = `open $${fmtNum(open)} high $${fmtNum(high)} low $${fmtNum(low)} prev $${fmtNum(previous)}`;
  const move = `Δ ${fmtNum(change)} / ${fmtNum(percent)}%`;
  return `${symbol.toUpperCase()}: $${fmtNum(price)} (${move}) [${day}] — Source: ${source}`;
}

async function askFinnhub(symbol: string, token: string, signal?: AbortSignal): Promise<Quote> {
  const asker = 'finance_quote (finnhub)';
  const reply = await fetchJsonWithTimeout(asker, 'https://finnhub.io/api/v1/quote', { symbol, token }, signal);
  const { c: price, o: open, h: high, l: low } = reply;
  // A price of 0 counts as no data, just like a missing one.
  if (typeof price !== 'number' || price === 0) {
    throw new Error(
      `${asker} — no data for symbol "${symbol}". The symbol may be unknown or your key may not cover it.`,
    );
  }
  // NaN rather than 0, because it carries through the sums below: previous, change and percent
  // then all print as n/a, while the price still shows.
  const previous = typeof reply.pc === 'number' ? reply.pc : Number.NaN;
  // With a price of 110 and a previous close of 100, the change is 10 and the percentage 10. A
  // previous close of 0 makes the percentage infinite or NaN, which prints as n/a.
  const change = price - previous;
  return { price, change, percent: (change / previous) * 100, open, high, low, previous, source: 'finnhub.io' };
}

async function askAlphaVantage(symbol: string, apikey: string, signal?: AbortSignal): Promise<Quote> {
  const asker = 'finance_quote (alphavantage)';
  const query = { function: 'GLOBAL_QUOTE', symbol, apikey };
  const reply = await fetchJsonWithTimeout(asker, 'https://www.alphavantage.co/query', query, signal);
  const quote = fieldsOf(reply['Global Quote']);
  if (!quote['05. price']) {
    // A rate limit comes as a notice in a successful answer.
    throw new Error(`${asker} — ${firstText(reply.Note, reply.Information, `no data for symbol "${symbol}".`)}`);
  }
  // `parseFloat` stops at the first character that is not part of a number, so "1.25%" gives 1.25.
  // An absent percentage is read as 0 and prints as 0.00%.
  const figure = (name: string, absent = '') => Number.parseFloat(String(quote[name] ?? absent));
  return {
    price: figure('05. price'),
    change: figure('09. change'),
    percent: figure('10. change percent', '0'),
    open: figure('02. open'),
    high: figure('03. high'),
    low: figure('04. low'),
    previous: figure('08. previous close'),
    source: 'alphavantage.co',
  };
}
