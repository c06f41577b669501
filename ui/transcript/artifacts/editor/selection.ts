import type { ArtifactRevision } from '#bridge';

/** UTF-16 offsets into the content of a revision. The end is exclusive. */
export interface Range {
  start: number;
  end: number;
}

/** A text field counts CRLF as one character, and the stored content as two. */
export function contentOffset(content: string, fieldOffset: number): number {
  let offset = fieldOffset;
  for (const { index } of content.matchAll(/\r\n/g)) if (index < offset) offset++;
  return offset;
}

export function editPrompt({ artifactId, revision, content }: ArtifactRevision, range: Range, instruction: string) {
  const selected = content.slice(range.start, range.end);
  return [
    `Propose an edit to artifact ${artifactId} at exact revision ${revision}.`,
    `Selected UTF-16 range: ${range.start}..${range.end}.`,
    selected ? `Selected source:\n\n${selected}` : 'The selection is an insertion point.',
    `Revision request: ${instruction.trim()}`,
    'Use artifact_propose_edit. Do not call artifact_update; I need to preview and accept or reject the proposal.',
  ].join('\n\n');
}
