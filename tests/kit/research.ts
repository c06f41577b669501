// One research run from end to end: six sites on the length of a bridge, and what the model makes of them.
// It needs the tiny embedding model. The sources are numbered in the order of `SITES`.

import type { ResearchStage } from '#bridge';
import { type Chat, hold, type Reply, type ScriptedProvider } from '../provider/server';
import { redirect, status, type WebAnswer } from './internet';

export const SEARCH_SERVICE = 'https://en.wikipedia.org/';
export const PRIVATE_SERVER = 'http://127.0.0.1:8080/admin';

/** The stages that wait for somebody. */
export const WAITING_STAGES: ResearchStage[] = [
  'planning',
  'searching',
  'reading',
  'extracting-claims',
  'corroborating',
  'synthesizing',
];

/** Words by which the instructions of each model call are known. */
export const ASKS = {
  route: 'deep web-research pipeline',
  plan: 'research-query planner',
  claims: 'You extract atomic factual claims',
  opposition: 'whether two factual claims',
  report: 'You write a sourced markdown research report',
};

const SITES: Record<string, WebAnswer> = {
  a: '<p>The bridge is 1,280 m long.<p>A lighthouse stands nearby.',
  b: '<p>The viaduct is 1280 m long.',
  c: '<p>The bridge is 1,380 m long.',
  d: status(404),
  e: redirect(PRIVATE_SERVER),
  f: '<p>A beacon stands nearby.<p>Each car pays a toll.',
};
const READABLE_SITES = 4;

const addressOf = (site: string) => `https://${site}.example/`;
const promptOf = (chat: Chat) => String(chat.messages[1]?.content);

/**
 * The first report cites the page that answered 404, the second is sound. In the stage `silentAt` nobody ever
 * answers, and the promise is fulfilled once the run has sent all that it will send there.
 */
export function playResearch(
  provider: ScriptedProvider,
  internet: { serve(prefix: string, answer: WebAnswer): void },
  silentAt?: ResearchStage,
): Promise<void> {
  const reached = hold();
  let unanswered = 0;
  function silence() {
    if (++unanswered >= (silentAt === 'extracting-claims' ? READABLE_SITES : 1)) reached.release();
    return { stall: true as const };
  }
  const reply = (stage: ResearchStage, ask: string, answer: Reply) =>
    provider.when(ask, stage === silentAt ? silence : answer);

  const names = Object.keys(SITES);
  internet.serve(SEARCH_SERVICE, silentAt === 'searching' ? silence : ['', names, [], names.map(addressOf)]);
  for (const [site, page] of Object.entries(SITES)) {
    internet.serve(addressOf(site), silentAt === 'reading' ? silence : page);
  }

  reply('planning', ASKS.plan, '{"queries": [{"q": "bridge length"}]}');
  reply('extracting-claims', ASKS.claims, (chat) => {
    const sentences = promptOf(chat).match(/^.+\.$/gm) ?? [];
    return JSON.stringify({ claims: sentences.map((text) => ({ text })) });
  });
  reply('corroborating', ASKS.opposition, (chat) =>
    JSON.stringify({ contradicts: /1,280.*1,380/s.test(promptOf(chat)) }),
  );
  reply('synthesizing', ASKS.report, (chat) =>
    promptOf(chat).includes('Your previous report')
      ? 'Some say 1,380 m [3], others 1,280 m [1, 2].\n\n## Around it\n\nThere is a lighthouse [6, 1].'
      : 'It is long [1, 4].',
  );
  return reached.wait;
}
