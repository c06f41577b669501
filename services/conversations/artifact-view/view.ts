import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Bounds } from '#bridge';
import { type DocumentView, desktop, getMainWindow, perRun } from '#platform';
import { isDirectorySafe } from '#services/base';
import { buildHtmlDoc } from './document';

/** One embedded view serves every task: the last render wins. */
const state = perRun((): { source: string; type: string; view?: DocumentView; folder?: string } => ({
  source: '',
  type: '',
}));

export const getSource = () => state().source;
export const getType = () => state().type;

/** Returns without waiting for the page. */
export function render(type: string, content: string): void {
  if (!getMainWindow()) return;
  const path = writeDocument('oskavel-artifact.html', buildHtmlDoc(type, content));
  const current = Object.assign(state(), { type, source: content });
  current.view ??= desktop().views.document();
  current.view.show(path);
}

export function openInWindow(type: string, content: string): Promise<void> {
  const path = writeDocument('oskavel-artifact-window.html', buildHtmlDoc(type, content));
  return desktop().views.documentWindow(path, { width: 800, height: 600, title: `Artifact — ${type}` });
}

export function setBounds({ x, y, width, height }: Bounds): void {
  const { round } = Math;
  state().view?.setBounds({ x: round(x), y: round(y), width: round(width), height: round(height) });
}

export function hide(): void {
  state().view?.hide();
}

export function destroyArtifactView(): void {
  const { view, folder } = state();
  Object.assign(state(), { source: '', type: '', view: undefined, folder: undefined });
  view?.hide();
  if (folder) rmSync(folder, { recursive: true, force: true });
}

/** The temporary directory is everybody's, so documents go into a folder that only this user can enter. */
function writeDocument(name: string, html: string): string {
  const current = state();
  // Systems sweep their temporary directory while a program runs for days.
  if (!current.folder || !isDirectorySafe(current.folder)) {
    current.folder = mkdtempSync(join(desktop().app.path('temp'), 'oskavel-artifact-'));
  }
  const path = join(current.folder, name);
  writeFileSync(path, html);
  return path;
}
