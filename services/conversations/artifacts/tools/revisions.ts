// The tools that work on the revisions of any artifact.

import { chat } from '#bridge';
import { cutText } from '#services/base';
import { emitChatEvent } from '../../store/chat-events';
import { createArtifactAnnotation } from '../annotations';
import { optionalInteger, optionalString, requiredInteger, requiredString } from '../arguments';
import { validateAnnotationBody, validateArtifactContent } from '../content-rules';
import { createArtifactEditProposal } from '../proposals';
import { readArtifact, requireArtifact } from '../read';
import { appendArtifactRevision } from '../store';
import { ARTIFACT_ID, artifactTool, assistantOf, EXPECTED_REVISION } from './define';

/**
 * Longer notes are shortened, not refused: 600 letters are stored as 500.
 */
const MAX_NOTE_UNITS = 500;

/**
 * Leaves the artifact as it is and stores a pending proposal beside it. The base revision has to
 * exist but need not be current.
 */
export const artifactProposeEditTool = artifactTool(
  {
    name: 'artifact_propose_edit',
    title: 'Propose artifact edit',
    description:
      'Propose a replacement for one exact artifact revision range. The user previews and accepts or rejects it; this tool does not change the current revision.',
    risk: 'write',
    required: {
      artifactId: ARTIFACT_ID,
      expectedRevision: { type: 'number', description: 'Exact base revision.' },
      startOffset: { type: 'number', description: 'Inclusive UTF-16 start offset.' },
      endOffset: { type: 'number', description: 'Exclusive UTF-16 end offset.' },
      replacement: { type: 'string', description: 'Replacement source for the selected range.' },
    },
    optional: { rationale: { type: 'string', description: 'Short explanation shown in the diff preview.' } },
  },
  (args, context) => {
    // The tool's `expectedRevision` becomes the proposal's `baseRevision`. An absent replacement
    // turns into an empty string, which deletes the range.
    const edit = {
      artifactId: requiredString(args, 'artifactId'),
      baseRevision: requiredInteger(args, 'expectedRevision'),
      startOffset: requiredInteger(args, 'startOffset'),
      endOffset: requiredInteger(args, 'endOffset'),
      replacement: optionalString(args, 'replacement') ?? '',
      rationale: optionalString(args, 'rationale'),
    };
    // Throws on a bad range or invalid result, so the event below is sent for stored proposals
    // only.
    const proposal = createArtifactEditProposal(edit, assistantOf(context));
    const { conversationId } = context;
    // Without a conversation there is nowhere to show the proposal; it is stored and returned all
    // the same.
    if (conversationId) emitChatEvent(chat.onArtifactEditProposed, { conversationId, proposal });
    return proposal;
  },
);

/**
 * The one tool here with risk 'read', so it may run in parallel with others. An omitted revision
 * stays undefined, and `readArtifact` then picks the current one.
 */
export const artifactReadTool = artifactTool(
  {
    name: 'artifact_read',
    title: 'Read artifact',
    description:
      'Read artifact metadata, one immutable revision, and its annotations. Defaults to the current revision.',
    risk: 'read',
    required: { artifactId: ARTIFACT_ID },
    optional: { revision: { type: 'number', description: 'Optional revision number; current when omitted.' } },
  },
  (args) => readArtifact(requiredString(args, 'artifactId'), optionalInteger(args, 'revision')),
);

/**
 * Takes the full new content, not a patch, and appends it without asking the user. A model that
 * wants the user to decide goes through a proposal.
 */
export const artifactUpdateTool = artifactTool(
  {
    name: 'artifact_update',
    title: 'Update artifact',
    description: 'Append a validated immutable revision to any artifact. expectedRevision prevents lost updates.',
    risk: 'write',
    required: {
      artifactId: ARTIFACT_ID,
      expectedRevision: EXPECTED_REVISION,
      content: { type: 'string', description: 'Complete replacement content.' },
    },
    optional: { note: { type: 'string', description: 'Optional short revision note.' } },
  },
  (args, context) => {
    const artifactId = requiredString(args, 'artifactId');
    // The content rules depend on the stored type, so the artifact is looked up first; an unknown
    // id fails before the content is examined.
    const { artifactType } = requireArtifact(artifactId);
    const content = requiredString(args, 'content');
    // Needed here because `appendArtifactRevision` stores content without checking it.
    validateArtifactContent(artifactType, content);
    const note = optionalString(args, 'note');
    // A stale `expectedRevision` throws, and the model has to read again before it retries. Note
    // and call id are written as null when absent, since undefined keys would vanish from the
    // JSON.
    const { revision } = appendArtifactRevision({
      artifactId,
      expectedRevision: requiredInteger(args, 'expectedRevision'),
      content,
      ...assistantOf(context),
      metadata: {
        note: note === undefined ? null : cutText(note.trim(), MAX_NOTE_UNITS),
        toolCallId: context.callId ?? null,
      },
    });
    // Returns the new number, which the model needs as `expectedRevision` for its next update, and
    // does not echo the content.
    return { artifactId, revision };
  },
);

/**
 * Notes are tied to the revision they were written for, so a later update neither moves nor
 * removes them. The revision may be an old one.
 */
export const artifactAnnotateTool = artifactTool(
  {
    name: 'artifact_annotate',
    title: 'Annotate artifact',
    description: 'Attach a durable note to an exact artifact revision and optional character range.',
    risk: 'write',
    required: {
      artifactId: ARTIFACT_ID,
      revision: { type: 'number', description: 'Exact revision being annotated.' },
      body: { type: 'string', description: 'Annotation text.' },
    },
    optional: {
      startOffset: { type: 'number', description: 'Optional zero-based range start.' },
      endOffset: { type: 'number', description: 'Optional exclusive range end.' },
    },
  },
  (args, context) => {
    const body = requiredString(args, 'body');
    validateAnnotationBody(body);
    // The offsets stay undefined when omitted, which makes the note apply without a range.
    const note = {
      body,
      startOffset: optionalInteger(args, 'startOffset'),
      endOffset: optionalInteger(args, 'endOffset'),
      artifactId: requiredString(args, 'artifactId'),
      revision: requiredInteger(args, 'revision'),
    };
    // The note's `id` is renamed in the answer, so the model cannot mistake it for the artifact's
    // id.
    const { id, artifactId, revision } = createArtifactAnnotation(note, assistantOf(context));
    return { annotationId: id, artifactId, revision };
  },
);
