/*
 * Gives the model two tools, one that creates a visualization artifact and one that appends a
 * revision to it. Both read most of their arguments first and then pass a save callback to one
 * shared routine. That routine publishes a "loading" card, validates the content and the fallback,
 * runs the callback and publishes "ready" or "error". Each card state goes to the pending
 * artifacts and, when the call has a conversation, to the interface as a chat event. An error
 * thrown before the routine starts reaches the caller without any card.
 */
import { randomUUID } from 'node:crypto';
import {
  chat,
  isVisualizationType,
  VISUALIZATION_TYPES,
  type VisualizationState,
  type VisualizationType,
} from '#bridge';
import { cutText, errorMessage, type ToolCallContext } from '#services/base';
import { emitChatEvent } from '../../store/chat-events';
import { optionalString, requiredInteger, requiredString } from '../arguments';
import { validateArtifactContent, validateVisualizationFallback } from '../content-rules';
import { upsertPendingArtifact } from '../pending';
import { requireArtifact } from '../read';
import { appendArtifactRevision, createArtifact } from '../store';
import { ARTIFACT_ID, artifactTool, assistantOf, EXPECTED_REVISION } from './define';

const MAX_TITLE_UNITS = 200;
const MAX_FILENAME_UNITS = 240;

/**
 * Keyed by the full union, so a new visualization type does not compile until it has an entry
 * here. The extension matters only when the call brings no filename; the MIME type is stored with
 * every created artifact.
 */
const EXPORT_FORMATS: Record<VisualizationType, { extension: string; mimeType: string }> = {
  mermaid: { extension: 'mmd', mimeType: 'text/plain' },
  chart: { extension: 'json', mimeType: 'application/json' },
  table: { extension: 'json', mimeType: 'application/json' },
  html: { extension: 'html', mimeType: 'text/html' },
  svg: { extension: 'svg', mimeType: 'image/svg+xml' },
  jsx: { extension: 'jsx', mimeType: 'text/plain' },
  react: { extension: 'jsx', mimeType: 'text/plain' },
};

export const createVisualizationTool = artifactTool(
  {
    name: 'create_visualization',
    title: 'Create visualization',
    description:
      'Create a persistent Mermaid, chart, table, SVG, HTML, JSX, or React visualization with an accessible text fallback. Returns a stable artifact id and revision.',
    risk: 'write',
    required: {
      type: { type: 'string', enum: [...VISUALIZATION_TYPES], description: 'Visualization type.' },
      title: { type: 'string', description: 'Short user-facing title.' },
      content: { type: 'string', description: 'Type-specific visualization source.' },
      fallbackText: { type: 'string', description: 'Accessible text equivalent containing the important facts.' },
    },
    optional: { exportFilename: { type: 'string', description: 'Optional filename used by export actions.' } },
  },
  (args, context) => {
    const type = requiredString(args, 'type');
    // Narrows the string to the union, which the lookup in EXPORT_FORMATS below depends on.
    if (!isVisualizationType(type)) throw new Error(`unsupported visualization type: ${type}`);
    const title = cutText(requiredString(args, 'title'), MAX_TITLE_UNITS);
    const content = requiredString(args, 'content');
    const fallbackText = requiredString(args, 'fallbackText');
    const { conversationId, callId = null, correlationId = null } = context;
    if (!conversationId) throw new Error('create_visualization requires a conversation');

    // The card starts with a null id and revision because nothing is stored yet. Both are filled
    // from the callback's result on "ready" and stay null on "error".
    const saved = saveVisibly(context, { artifactId: null, revision: null, type, title, fallbackText }, content, () => {
      const { id, currentRevision } = createArtifact({
        conversationId,
        artifactType: type,
        title,
        content,
        ...assistantOf(context),
        exportFilename: exportFilenameFor(type, title, optionalString(args, 'exportFilename')),
        exportMimeType: EXPORT_FORMATS[type].mimeType,
        exportMetadata: { visualization: true, fallbackText },
        provenance: { source: 'create_visualization', toolCallId: callId, correlationId },
        revisionMetadata: { fallbackText },
      });
      return { artifactId: id, revision: currentRevision };
    });
    return { ...saved, type };
  },
);

export const updateVisualizationTool = artifactTool(
  {
    name: 'update_visualization',
    title: 'Update visualization',
    description:
      'Append a validated revision to an existing visualization. expectedRevision is required and stale writers fail closed.',
    risk: 'write',
    required: {
      artifactId: ARTIFACT_ID,
      expectedRevision: EXPECTED_REVISION,
      content: { type: 'string', description: 'Replacement visualization source.' },
      fallbackText: { type: 'string', description: 'Updated accessible text equivalent.' },
    },
  },
  (args, context) => {
    const artifactId = requiredString(args, 'artifactId');
    // Type and title come from the stored artifact, not from the arguments, so an update can
    // change neither. An artifact that has no conversation passes the ownership check below and
    // can be updated from any conversation.
    const { artifactType: type, title, currentRevision, conversationId } = requireArtifact(artifactId);
    if (!isVisualizationType(type)) throw new Error(`artifact is not a visualization: ${artifactId}`);
    // A fork knows the ids of its source. Its answer could not be linked to such an artifact, and so not be saved.
    if (conversationId && conversationId !== context.conversationId) {
      throw new Error(`artifact belongs to another conversation: ${artifactId}`);
    }
    const content = requiredString(args, 'content');
    const fallbackText = requiredString(args, 'fallbackText');

    // While loading, and after a failure, the card carries the revision that was current before
    // the call; "ready" replaces it with the one the append returns.
    return saveVisibly(context, { artifactId, revision: currentRevision, type, title, fallbackText }, content, () => {
      // The expected revision is read inside the callback, so a missing or malformed one ends in
      // an "error" card. It must come from the caller: passing the currentRevision read a moment
      // ago would hide that the caller worked from an older one.
      const { revision } = appendArtifactRevision({
        artifactId,
        expectedRevision: requiredInteger(args, 'expectedRevision'),
        content,
        ...assistantOf(context),
        metadata: { fallbackText, toolCallId: context.callId ?? null },
      });
      return { artifactId, revision };
    });
  },
);

interface Saved {
  artifactId: string;
  revision: number;
}

/** Checks the content and saves it, while the card shows "loading" and then "ready" or "error". */
function saveVisibly(
  context: ToolCallContext,
  card: Omit<VisualizationState, 'callId' | 'status' | 'createdAt'>,
  content: string,
  save: () => Saved,
): Saved {
  // One call id and one creation time serve all states of a call, so that they describe the same
  // card. An empty call id is replaced by a random one as well, which is why this is not a `??`.
  const state = { ...card, callId: context.callId || randomUUID(), createdAt: Date.now() };
  publishVisualizationState(context, { ...state, status: 'loading' });
  try {
    // Validation runs after "loading" is published but before the save, so refused content shows
    // an error and stores nothing.
    validateArtifactContent(card.type, content);
    validateVisualizationFallback(card.fallbackText);
    const saved = save();
    publishVisualizationState(context, { ...state, ...saved, status: 'ready' });
    return saved;
  } catch (error) {
    // The card only informs the user; the error is thrown again so that the tool call itself fails
    // too.
    publishVisualizationState(context, { ...state, status: 'error', error: errorMessage(error) });
    throw error;
  }
}

function publishVisualizationState(context: ToolCallContext, visualization: VisualizationState): void {
  const { conversationId, correlationId } = context;
  upsertPendingArtifact(correlationId, visualization);
  if (conversationId) emitChatEvent(chat.onVisualizationState, { conversationId, visualization });
}

/**
 * A given name is trimmed, cut and used with whatever extension it has. Otherwise the title is
 * turned into one: a chart called "Sales: Q1 / Q2" becomes "Sales-Q1-Q2.json".
 */
function exportFilenameFor(type: VisualizationType, title: string, given = ''): string {
  if (given.trim()) return cutText(given.trim(), MAX_FILENAME_UNITS);
  // Here \w covers ASCII letters, digits and the underscore only. A title written wholly in
  // another script shrinks to a single hyphen, which is then stripped, and the stem falls back to
  // "visualization".
  const stem = title.replace(/[^\w.-]+/g, '-').replace(/^-|-$/g, '');
  return `${stem || 'visualization'}.${EXPORT_FORMATS[type].extension}`;
}
