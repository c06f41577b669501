import { type NativeTool, nativeTool, type ToolCallContext } from '#services/base';

export const STRING = { type: 'string' };
export const NUMBER = { type: 'number' };

/** How a tool is told which of the task's pull requests is meant. */
export const BINDING_SCHEMA = {
  fullName: { ...STRING, description: 'Bound repository in owner/name form.' },
  number: { ...NUMBER, description: 'Bound pull request number.' },
  expectedHeadSha: { ...STRING, description: 'Optional caller-observed head SHA. A mismatch fails closed.' },
};

/** A tool that a model finds by searching, and whose result it reads as JSON. */
export function githubTool<Args>(
  facts: Parameters<typeof nativeTool>[0],
  run: (args: Args, call: ToolCallContext) => unknown,
): NativeTool {
  const answer = async (args: Args, call: ToolCallContext) => JSON.stringify(await run(args, call));
  const { descriptor, handler } = nativeTool({ ...facts, lazy: true }, answer);
  return { descriptor: { ...descriptor, providerId: 'github' }, handler };
}
