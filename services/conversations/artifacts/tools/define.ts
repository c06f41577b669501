/*
 * Turns a short description of an artifact tool and a plain function into a native tool. The input
 * schema and the flags are derived from the argument groups and the risk, so a definition states
 * each fact once.
 */
import type { ArtifactActor, Fields } from '#bridge';
import { type NativeTool, nativeTool, type ToolCallContext } from '#services/base';

/**
 * Both groups map an argument's name to its JSON schema; the group decides whether the argument is
 * mandatory.
 */
interface ArtifactToolFacts {
  name: string;
  title: string;
  description: string;
  risk: 'read' | 'write';
  required: Record<string, Fields>;
  optional?: Record<string, Fields>;
}

export const ARTIFACT_ID = { type: 'string', description: 'Stable artifact id.' };
export const EXPECTED_REVISION = { type: 'number', description: 'Current revision expected by the caller.' };

/** A lazy tool that needs no approval, and answers what `run` returns as JSON. */
export function artifactTool(
  { risk, required, optional, ...facts }: ArtifactToolFacts,
  run: (args: Fields, context: ToolCallContext) => object,
): NativeTool {
  // The risk drives two opposite flags: a 'read' tool may run in parallel, a 'write' tool counts
  // as mutating and may not. Argument names outside the two groups are ruled out by the schema.
  return nativeTool<Fields>(
    {
      ...facts,
      inputSchema: {
        type: 'object',
        properties: { ...required, ...optional },
        required: Object.keys(required),
        additionalProperties: false,
      },
      risks: [risk],
      requiresApproval: false,
      mutates: risk === 'write',
      parallelizable: risk === 'read',
      lazy: true,
    },
    (args, context) => JSON.stringify(run(args, context)),
  );
}

/**
 * The model's name serves as the actor id, so a revision or note shows which model wrote it.
 */
export function assistantOf({ model }: ToolCallContext): ArtifactActor {
  return { actorKind: 'assistant', actorId: model };
}
