// The way of a tool call: arguments.ts checks what the model sent, world-model.ts holds it against the workspace, and
// run.ts starts it, has it approved, runs it and records it. Every refusal and every failure becomes text for the
// model. Only a stopped turn, or a store that fails, leaves the pipeline as an error.

import { setMaxListeners } from 'node:events';
import { setImmediate as nextTask } from 'node:timers/promises';
import type { ApiToolCall } from '#bridge';
import { ownLoopPass } from '#services/base';
import { handleToolSearch, isParallelizableDescriptor, toolRegistry } from '#services/tools';
import { checkArguments } from './arguments';
import type { CallingTurn, ToolCallResolution } from './call';
import { runCall } from './run';
import { gateCall, refuseBatch } from './world-model';

/** Answers the calls of one round, in their order. Rejects at once when the turn is stopped. */
export async function resolveToolCallWindows(sent: ApiToolCall[], turn: CallingTurn): Promise<ToolCallResolution[]> {
  const calls = sent.map(withRegistryName);
  const refusals = refuseBatch(calls, turn);
  if (refusals) return refusals;

  // Each call of a window listens for the stop, and Node takes more than ten listeners for a leak.
  setMaxListeners(0, turn.signal);
  const resolutions: ToolCallResolution[] = [];
  for (const window of partitionToolCallWindows(calls)) resolutions.push(...(await resolveWindow(window, turn)));
  // Recording the last results has just taken its time, and so does what the round does with them.
  await ownLoopPass();
  turn.signal.throwIfAborted();
  return resolutions;
}

/** A name that providers refuse was offered to the model under an alias. */
function withRegistryName(call: ApiToolCall): ApiToolCall {
  return { ...call, function: { ...call.function, name: toolRegistry.resolveAlias(call.function.name) } };
}

/** Neighbours that are safe to run together share a window. Every other call has one to itself. */
function partitionToolCallWindows(calls: ApiToolCall[]): ApiToolCall[][] {
  const windows: ApiToolCall[][] = [];
  let open: ApiToolCall[] | undefined;
  for (const call of calls) {
    const isParallel = isParallelizableDescriptor(toolRegistry.getById(call.function.name));
    const window = (isParallel && open) || [];
    if (window.length === 0) windows.push(window);
    window.push(call);
    open = isParallel ? window : undefined;
  }
  return windows;
}

/** Starting a call takes several writes to the database, so the event loop gets a turn between two starts. */
function resolveWindow(calls: ApiToolCall[], turn: CallingTurn): Promise<ToolCallResolution[]> {
  let ready = Promise.resolve();
  return Promise.all(
    calls.map((call) => {
      const resolution = ready.then(() => resolveSingleToolCall(call, turn));
      ready = ready.then(() => nextTask());
      return resolution;
    }),
  );
}

async function resolveSingleToolCall(call: ApiToolCall, turn: CallingTurn): Promise<ToolCallResolution> {
  turn.signal.throwIfAborted();
  const callId = call.id;
  const tool = toolRegistry.getById(call.function.name);
  const checked = checkArguments(call, tool, turn);
  if ('refusal' in checked) return { callId, result: checked.refusal };
  // The search for tools is the one call that passes without being in the registry.
  if (!tool) return { callId, result: handleToolSearch(turn.conversationId, String(checked.args.query)) };

  const gated = gateCall({ id: callId, tool, args: checked.args }, turn);
  if ('refusal' in gated) return { callId, result: gated.refusal };
  const result = await runCall({ id: callId, tool, args: gated.args }, turn);
  return gated.note ? { callId, result, note: gated.note } : { callId, result };
}
