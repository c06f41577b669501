/*
 * Turns whatever a caller sends into complete fork parameters, or throws an error that names the
 * bad field. Unknown kinds and modes are refused, optional blank texts become undefined, and the
 * kinds that need text are checked for it, so forkConversation need not test for these again.
 */
import { type ForkRequest, SEED_KINDS, WORKSPACE_MODES } from '#bridge';
import { asString, fieldsOf } from '#services/base';

/** A request with its defaults filled in. None of its texts is blank. */
export type ForkParams = ForkRequest &
  Required<Pick<ForkRequest, 'seedKind' | 'includeRagAttachments' | 'workspaceMode'>>;

export function sanitizeForkParams(request: unknown): ForkParams {
  if (typeof request === 'string') {
    // A bare id inherits the source's workspace, whereas an object without a workspaceMode gets
    // 'current'.
    return { sourceConversationId: request, seedKind: 'none', includeRagAttachments: true, workspaceMode: 'inherit' };
  }
  const raw = fieldsOf(request);
  const sourceConversationId = asString(raw.sourceConversationId);
  if (!sourceConversationId) throw new Error('sourceConversationId is required');
  const seedKind = oneOf(SEED_KINDS, 'seedKind', raw.seedKind ?? 'none');
  const workspaceMode = oneOf(WORKSPACE_MODES, 'workspaceMode', raw.workspaceMode ?? 'current');
  const seedContent = unlessBlank(raw.seedContent);
  const seedBlobJson = unlessBlank(raw.seedBlobJson);
  // Without this check resolveSeedContent would fall through to the source message, or to no seed
  // at all.
  if ((seedKind === 'block' || seedKind === 'custom') && !seedContent) {
    throw new Error(`seedContent is required for seedKind=${seedKind}`);
  }
  if (seedKind === 'transcript-range' && !seedContent && !seedBlobJson) {
    throw new Error('seedBlobJson or seedContent is required for seedKind=transcript-range');
  }
  return {
    sourceConversationId,
    sourceMessageId: asString(raw.sourceMessageId),
    seedKind,
    seedContent,
    seedBlobJson,
    includeRagAttachments: raw.includeRagAttachments !== false,
    workspaceMode,
    titleOverride: unlessBlank(raw.titleOverride)?.trim(),
  };
}

function oneOf<Value>(allowed: readonly Value[], field: string, value: unknown): Value {
  if (!allowed.includes(value as Value)) throw new Error(`invalid ${field}: ${value}`);
  return value as Value;
}

/**
 * Answers the text untrimmed, so a seed keeps its indentation: "  x" stays "  x", while "  "
 * becomes undefined.
 */
function unlessBlank(value: unknown): string | undefined {
  return typeof value === 'string' && value.trim() ? value : undefined;
}
