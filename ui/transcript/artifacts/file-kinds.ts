// What a document is called and how it is opened, as told by its name and its MIME type.

import type { MessageDocument } from '#bridge';

type Named = Pick<MessageDocument, 'name' | 'mimeType'>;
/** The first pattern that the MIME type matches gives the answer. */
type Rules = [RegExp, string][];

const KIND_LABELS: Rules = [
  [/^text\/markdown/i, 'Document'],
  [/html/i, 'Web page'],
  [/svg/i, 'Vector image'],
  [/json/i, 'Data file'],
  [/csv/i, 'Spreadsheet'],
  [/^text\//i, 'Text file'],
];
const EXTENSION_LABELS: Rules = [
  [/markdown/, 'MD'],
  [/typescript/, 'TS'],
  [/javascript/, 'JS'],
  [/python/, 'PY'],
  [/json/, 'JSON'],
];
const TINTS: Rules = [
  [/^text\/markdown/, 'var(--accent)'],
  [/javascript|typescript/, '#3178c6'],
  [/python/, '#3776ab'],
  [/html|svg/, '#e34c26'],
  [/json/, '#888'],
];

const lookUp = (rules: Rules, mimeType: string) => rules.find(([pattern]) => pattern.test(mimeType))?.[1];
const afterLast = (mark: string, text: string) => text.slice(text.lastIndexOf(mark) + 1);

/** The type under which the sandboxed window shows the document, if it can. */
export function routeArtifactType({ name, mimeType }: Named): 'markdown' | 'html' | 'svg' | undefined {
  const [type, extension] = [mimeType.toLowerCase(), afterLast('.', name).toLowerCase()];
  if (type.startsWith('text/markdown') || ['md', 'markdown'].includes(extension)) return 'markdown';
  if (type.includes('html') || ['html', 'htm'].includes(extension)) return 'html';
  return type.includes('svg') || extension === 'svg' ? 'svg' : undefined;
}

export function documentKindLabel({ mimeType }: Named): string {
  return lookUp(KIND_LABELS, mimeType) ?? 'File';
}

export function extensionLabel({ name, mimeType }: Named): string {
  const extension = name.includes('.') ? afterLast('.', name) : '';
  return (extension || lookUp(EXTENSION_LABELS, mimeType) || afterLast('/', mimeType) || 'FILE').toUpperCase();
}

export function documentTint({ mimeType }: Named): string {
  return lookUp(TINTS, mimeType) ?? 'var(--text-secondary)';
}
