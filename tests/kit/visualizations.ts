// Visualization cards with any content, also with content that the back end would not admit.

import { type ArtifactWithProposals, artifact, type VisualizationState, type VisualizationType } from '#bridge';
import type { View } from './view/start';

/** Answers the reads of the contents, and gives the states for their cards. A content's name is its title and id. */
export function serveVisualizations(
  view: Pick<View<unknown>, 'answer'>,
  contents: Record<string, [type: VisualizationType, content: string | object]>,
): VisualizationState[] {
  view.answer(artifact.read, (id) => {
    const [, given] = contents[id]!;
    const content = typeof given === 'string' ? given : JSON.stringify(given);
    return { artifact: {}, revision: { content } } as ArtifactWithProposals;
  });
  const shared = { revision: 1, fallbackText: 'In words', status: 'ready', createdAt: 1 } as const;
  return Object.entries(contents).map(([id, [type]]) => ({ ...shared, artifactId: id, callId: id, title: id, type }));
}

export function largeTable(rowCount: number, columnCount: number) {
  const columns = Array.from({ length: columnCount }, (_, index) => ({ key: `c${index}`, label: `Column ${index}` }));
  const rows = Array.from({ length: rowCount }, (_, row) =>
    Object.fromEntries(columns.map(({ key }) => [key, `${row}${key}`])),
  );
  return { columns, rows };
}

/** Two kilobytes that draw ten thousand million squares. */
export function selfCopyingSvg(): string {
  const levels = Array.from({ length: 10 }, (_, n) => `<g id="g${n + 1}">${`<use href="#g${n}"/>`.repeat(10)}</g>`);
  return `<svg><rect id="g0" width="9" height="9"/>${levels.join('')}</svg>`;
}
