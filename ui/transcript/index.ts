export { download } from './artifacts/actions';
export { activityFromArtifactTool } from './artifacts/activity';
export { ArtifactEditorHost } from './artifacts/editor/host';
export { CHAT_COLUMN_CLASS } from './list/column';
export { MessageList } from './list/message-list';
export { scrollToChapter } from './list/scroll-to-chapter';
export { MarkdownRenderer } from './markdown/markdown-renderer';
export { parseReasoning } from './reasoning/parse-reasoning';
