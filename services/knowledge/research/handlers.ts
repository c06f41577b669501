/*
 * Answers the requests that start, follow and cancel research runs and that list, read and copy
 * finished reports. Arguments arrive unchecked, so each handler tests their shape before it passes
 * them on to the runs or the reports. A start is answered at once with the id of the run, which
 * status and cancel then take. Reports are asked for by file name, and a name that the list of
 * reports does not hold ends in an error.
 */
import { randomUUID } from 'node:crypto';
import { research } from '#bridge';
import { desktop } from '#platform';
import { asString, handle, isRecord } from '#services/base';
import { getConversation } from '#services/conversations';
import { asDepth } from '../sources/settings';
import { downloadResearchArtifact, listResearchArtifacts, readResearchArtifact } from './reports';
import { cancelRun, getRunStatus, listActiveRuns, runDeepResearch } from './runs';

export function registerResearchHandlers(): void {
  handle(research.start, startInBackground);
  handle(research.cancel, (runId) => ({ cancelled: cancelRun(required(research.cancel, 'runId', runId)) }));
  handle(research.status, (runId) => getRunStatus(required(research.status, 'runId', runId)));
  handle(research.list, () => ({ activeRuns: listActiveRuns(), artifacts: listResearchArtifacts() }));
  handle(research.read, (filename) => readReport(required(research.read, 'filename', filename)));
  handle(research.download, (filename) => saveCopy(required(research.download, 'filename', filename)));
}

function startInBackground(request: unknown) {
  // The depth is not tested here, because an unknown one falls back to standard below.
  if (!isRecord(request) || typeof request.question !== 'string' || typeof request.conversationId !== 'string') {
    throw new Error('Invalid research:start request shape.');
  }
  const { question, conversationId } = request;
  const runId = randomUUID();
  const depth = asDepth(request.depth) ?? 'standard';
  // For a conversation that is not found the model stays undefined, and the run starts all the
  // same.
  const taskModel = getConversation(conversationId)?.model;
  // The run tells of its failure by an event.
  runDeepResearch({ runId, question, depth, conversationId, taskModel }).catch(() => {});
  return { runId };
}

function readReport(filename: string) {
  const report = readResearchArtifact(filename);
  if (!report) throw new Error(`Artifact not found: ${filename}`);
  return report;
}

async function saveCopy(filename: string) {
  const filters = [{ name: 'Markdown', extensions: ['md'] }];
  const path = await desktop().dialogs.saveFile({ name: filename, filters });
  // A closed dialog is an ordinary answer and no error; only a failed read or write throws.
  if (!path) return { saved: false };
  if (!downloadResearchArtifact(filename, path)) throw new Error('Failed to write the chosen destination.');
  return { saved: true, path };
}

/**
 * An empty string is refused like a missing one. The channel in the message tells which request
 * was wrong.
 */
function required({ channel }: { channel: string }, name: string, value: unknown): string {
  const text = asString(value);
  if (!text) throw new Error(`${channel} requires a ${name} string.`);
  return text;
}
