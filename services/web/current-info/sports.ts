/*
 * Finds a team or league by name at TheSportsDB and puts the first match into one line of text. A
 * league or a team profile takes one request. An event takes two, because the event endpoints want
 * the team id that the name search returns. A search without a match ends in an error from
 * `firstOf`, while a missing detail costs only its own piece of the line, since `part` drops the
 * punctuation together with the value.
 */
import type { Fields } from '#bridge';
import { nativeTool, trimmedText } from '#services/base';
import { objectSchema } from '#services/tools';
import { firstText, type Query, recordsOf } from '../net/hosted';
import { fetchJsonWithTimeout } from './lookup';

/** "123" is the service's free key, which is public. */
const API = 'https://www.thesportsdb.com/api/v1/json/123';
/**
 * "next" and "last" also become part of an endpoint name, `eventsnext.php` or `eventslast.php`, so
 * renaming them changes the request.
 */
const KINDS = ['team', 'league', 'next', 'last'] as const;

export const sportsLookupTool = nativeTool<{ query: string; kind?: (typeof KINDS)[number] }>(
  {
    name: 'sports_lookup',
    title: 'Sports lookup',
    description:
      'Look up sports team info, leagues, or recent/upcoming events via TheSportsDB (free, no key). Use kind="team" for a team profile, "league" for a league summary, "next" for the next event (default), or "last" for the most recent finished event.',
    inputSchema: objectSchema(
      {
        query: { type: 'string', description: 'Team or league name (e.g. "Arsenal", "Lakers", "NBA").' },
        kind: {
          type: 'string',
          enum: KINDS,
          description: 'What to return. Defaults to "next" (next scheduled event for the matched team).',
        },
      },
      ['query'],
    ),
    risks: ['network', 'read'],
    requiresApproval: false,
    parallelizable: true,
  },
  async (args, { signal }) => {
    const query = trimmedText(args.query);
    if (!query) return 'Error: sports_lookup requires a non-empty "query" argument (team or league name).';
    const kind = args.kind ?? 'next';
    // Both lookups return their line without a full stop, because the next line adds it.
    const line = kind === 'league' ? await lookUpLeague(query, signal) : await lookUpTeam(query, kind, signal);
    return `${line}. — Source: thesportsdb.com`;
  },
);

async function lookUpLeague(query: string, signal?: AbortSignal): Promise<string> {
  const { countries, leagues } = await ask('search_all_leagues.php', { s: query }, signal);
  // The list is accepted under either name. `leagues` is read only when `countries` is null or
  // absent, not when it is an empty list.
  const league = firstOf(countries ?? leagues, `no leagues matched "${query}"`);
  // The query comes last, so that a record without a name is still labelled.
  const name = firstText(league.strLeague, league.strLeagueAlternate, query);
  return `League: ${name}${part(' (', league.strSport, ')')}${part(' — ', league.strCountry)}`;
}

async function lookUpTeam(query: string, kind: 'team' | 'next' | 'last', signal?: AbortSignal): Promise<string> {
  const { teams } = await ask('searchteams.php', { t: query }, signal);
  // An ambiguous name gets whichever team the service lists first. The answer shows the name
  // found, so the caller can notice a wrong match.
  const team = firstOf(teams, `no teams matched "${query}"`);
  const name = firstText(team.strTeam, query);
  if (kind === 'team') {
    const history = part(' · formed ', team.intFormedYear) + part(' · stadium: ', team.strStadium);
    return name + part(' [', team.strLeague, ']') + part(' (', team.strSport, ')') + history;
  }
  // The list of events is likewise taken under either name, which lets one line serve both
  // endpoints.
  const { results, events } = await ask(`events${kind}.php`, { id: String(team.idTeam) }, signal);
  const event = firstOf(results ?? events, `no ${kind === 'last' ? 'recent' : 'upcoming'} events for "${name}"`);
  return `${kind === 'last' ? 'Last' : 'Next'} event for ${name}: ${fmtSportsEvent(event)}`;
}

function fmtSportsEvent(event: Fields): string {
  const [home, away] = [firstText(event.strHomeTeam, '?'), firstText(event.strAwayTeam, '?')];
  // A missing score becomes an empty piece and is filtered out below. Scores of 2 and 0 for A and
  // B give " — A: 2 · B: 0". An event without scores joins to nothing, and the outer `part` then
  // drops the dash as well.
  const scores = [part(`${home}: `, event.intHomeScore), part(`${away}: `, event.intAwayScore)];
  const pieces = [
    firstText(event.strEvent, `${home} vs ${away}`),
    part(' [', event.strLeague, ']'),
    ` on ${firstText(event.dateEvent, event.dateEventLocal)}`,
    part(' ', firstText(event.strTime, event.strTimeLocal)),
    part(' @ ', event.strVenue),
    part(' — ', scores.filter(Boolean).join(' · ')),
  ];
  return pieces.join('').trim();
}

function ask(endpoint: string, query: Query, signal?: AbortSignal): Promise<Fields> {
  return fetchJsonWithTimeout('sports_lookup (thesportsdb)', `${API}/${endpoint}`, query, signal);
}

/**
 * Takes the complaint without a full stop, which is added here.
 */
function firstOf(list: unknown, complaint: string): Fields {
  const [first] = recordsOf(list);
  if (!first) throw new Error(`sports_lookup — ${complaint}.`);
  return first;
}

/** Nothing for a value that is missing or empty. A score of 0 is neither. */
function part(before: string, value: unknown, after = ''): string {
  return (value ?? '') === '' ? '' : `${before}${value}${after}`;
}
