/*
 * Answers the window's calls about workflows: listing, checking, saving, starting and stopping
 * them. Input is checked at run time, since the declared types prove nothing about what arrives.
 * Scripts go on to the parser, the library or startWorkflow, and a run by name takes the same path
 * as an inline one once its source is found. Starting a run enters it in the live work, where list
 * and stop find it again.
 */
import { type InlineWorkflowInput, type WorkflowListing, workflows } from '#bridge';
import { asString, handle, messageOr } from '#services/base';
import { getLiveHandle, listLiveWork } from '../../live-work';
import { parseWorkflowScript } from '../script/parse';
import { getWorkflow, listWorkflows, saveUserWorkflow } from './library';
import { startWorkflow } from './start';

export function registerWorkflowsHandlers(): void {
  handle(workflows.list, list, messageOr('list failed'));
  handle(workflows.validate, validate, messageOr('validate failed'));
  handle(workflows.save, save, messageOr('save failed'));
  handle(workflows.runInline, runInline, messageOr('runInline failed'));
  handle(workflows.run, runByName, messageOr('run failed'));
  handle(workflows.stop, stop, messageOr('stop failed'));
}

/**
 * Live work has other kinds than workflows, so those are filtered out. The library entries are
 * copied field by field to leave out their source and file path.
 */
async function list(): Promise<WorkflowListing> {
  const library = (await listWorkflows()).map(({ name, description, origin }) => ({ name, description, origin }));
  const live = listLiveWork().filter(({ kind }) => kind === 'workflow');
  return { live: live.map(({ id }) => ({ runId: id, status: 'running' })), library };
}

/**
 * Judges the meta block alone. The body is neither run nor checked for syntax here.
 */
async function validate(input: { script: string }) {
  return (await parseWorkflowScript(scriptOf(input))).meta;
}

async function save(input: { script: string }) {
  const { source, ...saved } = await saveUserWorkflow(scriptOf(input));
  return saved;
}

/** The run goes on after the answer. Only its events tell how it ends. */
async function runInline(input: InlineWorkflowInput) {
  const script = scriptOf(input);
  const { args, budgetTotal, concurrencyCap, timeoutMs } = input;
  const { runId, announced } = startWorkflow({ script, args, budgetTotal, concurrencyCap, timeoutMs });
  // Without this wait the caller could learn the run id before the first events are out. A script
  // that does not parse has already sent its "errored" event by then.
  await announced;
  return { runId };
}

/**
 * Hands on only the args, so budget, concurrency cap and time limit stay undefined for the engine.
 */
async function runByName(input: { name: string; args?: unknown }) {
  const name = asString(input?.name);
  if (!name) throw new Error('name required');
  const entry = await getWorkflow(name);
  if (!entry) throw new Error(`workflow "${name}" not found`);
  return { ...(await runInline({ script: entry.source, args: input.args })), name };
}

/**
 * Answers as soon as the abort is requested, without waiting for the run to end.
 */
function stop(runId: string) {
  if (!asString(runId)) throw new Error('runId required');
  const live = getLiveHandle(runId, 'workflow');
  if (!live) throw new Error('not found or already finished');
  live.abort('user-stop');
  return { stopped: true as const };
}

/**
 * Also copes with a missing input. An empty string passes here and is refused later by the parser,
 * as it declares no meta.
 */
function scriptOf(input: { script: string }): string {
  if (typeof input?.script !== 'string') throw new Error('script required');
  return input.script;
}
