export type SnipFilterSource = 'built-in' | 'user';

export interface SnipFilterListing {
  name: string;
  description: string;
  source: SnipFilterSource;
  path: string;
  /** True for a built-in filter whose name a user's filter has too. */
  overriddenByUser: boolean;
}

interface SnipLoadError {
  path: string;
  message: string;
}

export interface FilterReloadResult {
  /** The number of valid filter files, overridden ones included. */
  loaded: number;
  errors: SnipLoadError[];
}

export interface SnipFilterSavings {
  filter: string;
  runs: number;
  tokensSaved: number;
  savingsRatio: number;
}

export interface SnipStats {
  enabled: boolean;
  totalEvents: number;
  totalBytesBefore: number;
  totalBytesAfter: number;
  totalTokensBefore: number;
  totalTokensAfter: number;
  /** The saved share of all tokens, from 0 to 1: a ratio of sums, not a mean of ratios. */
  avgSavings: number;
  topByTokens: SnipFilterSavings[];
  /** Tokens saved on each of the last 14 days (UTC). The last entry is today. */
  sparkline: number[];
}

export interface SnipRecentEvent {
  ts: number;
  filter: string;
  command: string;
  tokensBefore: number;
  tokensAfter: number;
  durationMs: number;
}

export interface UnfilteredCommand {
  /** The commands' head word. */
  commandPattern: string;
  runs: number;
  estimatedTokens: number;
  sampleCommand: string;
}

export interface SnipDiscoverySuggestion extends UnfilteredCommand {
  suggestedCategory: string;
}

export interface SnipDiscovery {
  suggestions: SnipDiscoverySuggestion[];
  sinceMs: number;
  scannedCommandHeads: number;
}
