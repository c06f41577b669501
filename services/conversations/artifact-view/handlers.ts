/*
 * Binds the artifact view's bridge calls to the functions that drive the embedded view. Rendering
 * takes a detour: the content is first mirrored into a stored artifact, and the caller gets that
 * artifact's id, or null when mirroring failed.
 */
import { artifact } from '#bridge';
import { handle } from '#services/base';
import { mirrorEphemeralArtifact } from '../artifacts/mirrors';
import { getSource, getType, hide, openInWindow, render, setBounds } from './view';

export function registerArtifactViewHandlers(): void {
  handle(artifact.render, mirrorAndRender, String);
  handle(artifact.hide, hide, String);
  handle(artifact.resize, setBounds, String);
  handle(artifact.openInWindow, openInWindow, String);
  handle(artifact.getSource, getSource, String);
  handle(artifact.getType, getType, String);
}

function mirrorAndRender(type: string, content: string, options?: { preview?: boolean }) {
  const artifactId = tryMirror(type, content);
  // Only an explicit false skips the view; omitted options still render, and the id is returned
  // either way.
  if (options?.preview !== false) render(type, content);
  return { artifactId };
}

/** What cannot be stored can still be shown. */
function tryMirror(type: string, content: string): string | null {
  try {
    return mirrorEphemeralArtifact(type, content).id;
  } catch (error) {
    console.warn('[artifact] failed to mirror ephemeral source:', error);
    return null;
  }
}
