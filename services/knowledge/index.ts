export { chunk } from './chunker/chunk';
export { ensureConversationCollection } from './conversation-collection';
export { addAttachment, copyAttachments } from './store/attachments';
export { insertChunks } from './store/chunks';
export { insertDocument, updateDocument } from './store/documents';
