// What a model writes is later shown as a live page. These rules tell the model early what the page's sandbox
// would block; the sandbox, not this file, is what confines it.
// The patterns run on the main thread over as much as 512 KiB, so each must take linear time.

import type { ArtifactType } from '#bridge';
import { validateChart, validateTable } from './data-rules';

const MAX_ARTIFACT_CONTENT_BYTES = 512 * 1024;
const MAX_ARTIFACT_FALLBACK_BYTES = 32 * 1024;
const MAX_ARTIFACT_ANNOTATION_BYTES = 16 * 1024;

const EXTERNAL_URI = /https?:|file:|ftp:|javascript:|data:text\/html/i;
/** A namespace looks like an address but is never loaded, and no SVG image shows without one. */
const W3C_NAMESPACE_START = /\bxmlns(?::[\w.-]+|Xlink)?\s*=\s*\\?["']?http:\/\/www\.w3\.org\//g;

const MERMAID_FRONT_MATTER = /^---.*?---\s*/s;
const MERMAID_DIAGRAMS = `
  flowchart graph sequenceDiagram classDiagram stateDiagram erDiagram gantt pie timeline mindmap quadrantChart
  xychart-beta sankey-beta block-beta packet-beta architecture-beta gitGraph journey requirementDiagram C4\\w*
`;
const MERMAID_START = new RegExp(`^(${MERMAID_DIAGRAMS.trim().split(/\s+/).join('|')})\\b`, 'i');

const JSX_HOST_API =
  /\b(fetch|WebSocket|EventSource|Worker|SharedWorker|XMLHttpRequest|process)\b|\bwindow\.open|\blocation(\s*=|\.)/;

const RULES: Partial<Record<ArtifactType, (content: string) => void>> = {
  mermaid: validateMermaid,
  chart: validateChart,
  table: validateTable,
  svg: validateSvg,
  html: validateHtml,
  jsx: validateJsx,
  react: validateJsx,
};

/** Throws the first rule that the content breaks. */
export function validateArtifactContent(type: ArtifactType, content: string): void {
  assertBoundedText(content, 'artifact content', MAX_ARTIFACT_CONTENT_BYTES);
  RULES[type]?.(content);
}

export function validateVisualizationFallback(fallbackText: string): void {
  assertBoundedText(fallbackText, 'visualization fallbackText', MAX_ARTIFACT_FALLBACK_BYTES);
}

export function validateAnnotationBody(body: unknown): void {
  assertBoundedText(body, 'annotation body', MAX_ARTIFACT_ANNOTATION_BYTES);
}

function assertBoundedText(value: unknown, label: string, maxBytes: number): void {
  if (typeof value !== 'string' || !value.trim()) throw new Error(`${label} is required`);
  if (value.includes('\0')) throw new Error(`${label} contains a NUL byte`);
  const size = Buffer.byteLength(value);
  if (size > maxBytes) throw new Error(`${label} exceeds ${maxBytes} bytes (got ${size})`);
}

function validateMermaid(content: string): void {
  if (/%%\s*\{/.test(content)) throw new Error('mermaid init directives are not allowed');
  if (!MERMAID_START.test(content.trim().replace(MERMAID_FRONT_MATTER, ''))) {
    throw new Error('mermaid content must start with a supported diagram declaration');
  }
  if (/^click\s/im.test(unindented(content))) throw new Error('mermaid click directives are not allowed');
  assertNoExternalUrl(content, 'mermaid');
}

function validateSvg(content: string): void {
  if (!/^\s*<svg\b/i.test(content)) throw new Error('SVG content must start with an <svg> element');
  if (/<\s*(script|foreignObject|iframe|object|embed)\b/i.test(content)) {
    throw new Error('SVG scripts and embedded documents are not allowed');
  }
  if (/\son[a-z]+\s*=/i.test(content)) throw new Error('SVG event-handler attributes are not allowed');
  assertNoExternalUrl(content, 'SVG');
}

function validateHtml(content: string): void {
  if (/<\s*(iframe|object|embed|base|meta)\b/i.test(content)) {
    throw new Error('HTML embedded documents and document-policy overrides are not allowed');
  }
  if (content.match(/<script\b[^>]*/gi)?.some((tag) => /\bsrc\s*=/i.test(tag))) {
    throw new Error('external HTML scripts are not allowed');
  }
  assertNoExternalUrl(content, 'HTML');
}

function validateJsx(content: string): void {
  if (/^import\s|\brequire\s*\(/m.test(unindented(content)))
    throw new Error('JSX imports and require calls are not allowed');
  if (JSX_HOST_API.test(content)) throw new Error('JSX network, navigation, worker, and host APIs are not allowed');
  assertNoExternalUrl(content, 'JSX');
}

function unindented(content: string): string {
  return content.replace(/^\s+/gm, '');
}

function assertNoExternalUrl(content: string, label: string): void {
  // Only the start of a namespace is taken out, so that no address can hide in the rest of its value.
  if (EXTERNAL_URI.test(content.replace(W3C_NAMESPACE_START, ' '))) {
    throw new Error(`${label} external URLs are not allowed`);
  }
}
