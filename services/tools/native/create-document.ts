import { randomUUID } from 'node:crypto';
import { chat, type MessageDocument } from '#bridge';
import { cutText, nativeTool, trimmedText } from '#services/base';
import { emitChatEvent, pushPendingDocument } from '#services/conversations';
import { objectSchema } from './schema';

const CREATE_DOCUMENT_MAX_BYTES = 256 * 1024;
const NAME_MAX_CHARS = 200;
const MIME_TYPE_MAX_CHARS = 120;

const DESCRIPTION = `Emit a standalone document that the user may keep, open, copy or save. It renders as a card under your message with an "Open in" action, so do not also paste the body into your reply.

Use it only for content that is meant to be taken away as a file, never for casual prose, short answers or passing explanations. Make one call per deliverable, and one per file for a change of several files.

The MIME type drives the card's icon and where "Open in" goes: text/markdown to the artifact panel, other text types to the file panel or an editor, anything else to a save dialog. The content is capped at 256 KB.`;

const PROPERTIES = {
  name: { type: 'string', description: 'A file name with the extension that matches the MIME type. No path.' },
  mimeType: {
    type: 'string',
    description:
      'An IANA MIME type. Common values: text/markdown, text/plain, text/x-typescript, text/x-python, application/json, text/html, text/csv.',
  },
  content: { type: 'string', description: 'The full body, verbatim.' },
};

export const createDocumentTool = nativeTool<{ name: string; mimeType: string; content: string }>(
  {
    name: 'create_document',
    title: 'Create document',
    description: DESCRIPTION,
    inputSchema: objectSchema(PROPERTIES, ['name', 'mimeType', 'content']),
    risks: [],
    requiresApproval: false,
    transcriptHidden: true,
  },
  ({ content, ...args }, { conversationId = '', correlationId }) => {
    const name = cutText(trimmedText(args.name), NAME_MAX_CHARS);
    const mimeType = cutText(trimmedText(args.mimeType), MIME_TYPE_MAX_CHARS);
    if (!name || !mimeType || !content) {
      throw new Error('create_document requires non-empty `name`, `mimeType`, and `content`.');
    }
    const sizeBytes = Buffer.byteLength(content);
    if (sizeBytes > CREATE_DOCUMENT_MAX_BYTES) {
      throw new Error(
        `create_document body exceeds ${CREATE_DOCUMENT_MAX_BYTES} bytes (got ${sizeBytes}). Split into multiple documents or shorten.`,
      );
    }
    const document: MessageDocument = { id: randomUUID(), name, mimeType, content, sizeBytes, createdAt: Date.now() };
    pushPendingDocument(correlationId, document);
    emitChatEvent(chat.onDocumentCreated, { conversationId, document });
    return `Document "${name}" (${sizeBytes} bytes, ${mimeType}) attached to this turn. Do NOT paste the body into your visible reply — the user already sees the card.`;
  },
);
