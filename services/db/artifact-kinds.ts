import type { ArtifactSandboxPolicy, ArtifactSourceKind, ArtifactType } from '#bridge';
import { sha256Hex } from '#services/base';

/** The `artifacts` table checks its rows against this list, so a new type needs a migration. */
export const ARTIFACT_TYPES: readonly ArtifactType[] = [
  'document',
  'markdown',
  'code',
  'mermaid',
  'chart',
  'table',
  'html',
  'svg',
  'jsx',
  'react',
  'research',
];

const CODE_MIME_TYPE = /javascript|typescript|python|^text\/x-/;
const CODE_FILE_NAME = /\.([cm]?[jt]sx?|py|rs|go|java|kt|swift|rb|php|cs|cpp|c|h|css|sql|sh|ps1)$/;

export function sandboxPolicyForType(type: ArtifactType): ArtifactSandboxPolicy {
  if (type === 'html' || type === 'jsx' || type === 'react') return 'strict-interactive';
  if (type === 'svg' || type === 'mermaid' || type === 'chart') return 'strict-static';
  return 'text';
}

/** The id of the artifact that mirrors a source. It is derived, so one source always maps to one artifact. */
export function legacyArtifactId(sourceKind: ArtifactSourceKind, sourceKey: string): string {
  return `artifact-${sourceKind}-${sha256Hex(sourceKey)}`;
}

/** The type of the artifact that a document becomes. */
export function inferArtifactType(mimeType: string, fileName = ''): ArtifactType {
  const mime = mimeType.toLowerCase();
  const name = fileName.toLowerCase();
  if (mime === 'text/markdown' || name.endsWith('.md')) return 'markdown';
  if (mime === 'text/html' || /\.html?$/.test(name)) return 'html';
  if (mime === 'image/svg+xml' || name.endsWith('.svg')) return 'svg';
  if (CODE_MIME_TYPE.test(mime) || CODE_FILE_NAME.test(name)) return 'code';
  return 'document';
}
