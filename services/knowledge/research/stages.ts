// The way from a question to a report. Each stage is raced against the signal, so that Stop never waits for one.

import type { ResearchDepth, ResearchProgress, ResearchStage } from '#bridge';
import { untilAborted } from '#services/base';
import { getEmbeddingsService } from '../embeddings/service';
import type { ResearchContext } from '../sources/ask-model';
import { collectSources, type SourceCollection } from '../sources/collect';
import { extractAll } from '../sources/pages';
import { planQueries } from '../sources/planner';
import { extractClaimsAll } from './claims';
import { corroborate } from './corroborate';
import { saveResearchArtifact } from './reports';
import { synthesizeReport } from './synthesize';

export class NoSourcesError extends Error {
  override name = 'NoSourcesError';
  /** What became of each query, for people to read. */
  readonly summary: string;

  constructor({ errors, providersUsed }: Pick<SourceCollection, 'errors' | 'providersUsed'>) {
    super('No sources found for the planner queries.');
    // An empty list of errors joins to an empty string, which lets the next text take over.
    // Without errors and with only wikipedia tried, the summary reads "Attempted: wikipedia."
    this.summary =
      errors.map(({ query, error }) => `• "${query}" → ${error}`).join('\n') ||
      (providersUsed.length > 0 ? `Attempted: ${providersUsed.join(', ')}.` : 'No search providers were configured.');
  }
}

export async function runStages(
  { question, depth, startedAt }: { question: string; depth: ResearchDepth; startedAt: number },
  context: ResearchContext,
  report: (progress: Partial<ResearchProgress>) => void,
) {
  const { signal } = context;
  // The work comes as a function, so that nothing is begun, and no stage announced, once the
  // signal has fired. The order matters: check, report, then start.
  function during<Result>(stage: ResearchStage, work: () => Promise<Result>): Promise<Result> {
    signal.throwIfAborted();
    report({ stage });
    return untilAborted(work(), signal);
  }

  const queries = await during('planning', () => planQueries(question, depth, context));

  const collection = await during('searching', () => collectSources(queries, depth, signal));
  const { sources, providersUsed } = collection;
  report({ sourcesFound: sources.length });
  // The count goes out before the check, so the last snapshot of a failed run shows the zero that
  // ended it. The stages below follow the same order.
  if (sources.length === 0) throw new NoSourcesError(collection);

  // Pages with another status are dropped here without an error. Only when none is left does the
  // run fail.
  const pages = (await during('reading', () => extractAll(sources, signal))).filter(({ status }) => status === 'ok');
  report({ sourcesFetched: pages.length });
  if (pages.length === 0) throw new Error('No pages could be extracted from the curated sources.');

  const { claims, errors } = await during('extracting-claims', () => extractClaimsAll(pages, context));
  report({ claimsExtracted: claims.length });
  // Errors of single pages matter only if there is no claim at all. With even one claim the run
  // goes on and they are not reported.
  if (claims.length === 0) {
    const cause = errors.length > 0 ? ` First error: ${errors[0]}` : '';
    throw new Error(`No factual claims were extracted from the sources.${cause}`);
  }

  const claimSet = await during('corroborating', () => corroborate(claims, sources, getEmbeddingsService(), context));
  const { accepted, singleSource, disputed } = claimSet;
  report({ claimsAccepted: accepted.length, claimsDisputed: disputed.length });

  // The UTC day on which the run began, not the day on which a page was read: a startedAt of 0
  // gives 1970-01-01. One date thus serves the whole bibliography.
  const accessedDate = new Date(startedAt).toISOString().slice(0, 10);
  const { markdown, summary, citedSources } = await during('synthesizing', () =>
    synthesizeReport(question, claimSet, sources, accessedDate, context),
  );

  // The last point at which a cancellation keeps the report from being saved. Nothing is awaited
  // from here to the return, so saving cannot be interrupted halfway and is not wrapped in
  // during().
  signal.throwIfAborted();
  report({ stage: 'writing-artifact' });
  const { path: artifactPath, filename } = saveResearchArtifact(question, markdown, startedAt);
  return {
    artifactPath,
    filename,
    summary,
    markdown,
    sourceCount: citedSources.length,
    acceptedCount: accepted.length,
    singleSourceCount: singleSource.length,
    disputedCount: disputed.length,
    providersUsed,
  };
}
