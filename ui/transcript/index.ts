export { activityFromArtifactTool } from './artifacts/activity';
export { DocumentCardRow } from './artifacts/document-card';
export { ArtifactEditorHost } from './artifacts/editor/host';
export { VisualizationCardRow } from './artifacts/visualization-card';
export { MarkdownRenderer } from './markdown/markdown-renderer';
