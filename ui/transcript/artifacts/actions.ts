// The two ways out of the transcript that both kinds of card offer.

import { errorMessage } from '#bridge';
import { toast } from '#ui/state';
import { assertIpcSuccess, runTrackedArtifactActivity } from './activity';

/** Opens the content in a sandboxed window, and answers whether that worked. A toast tells the user. */
export async function openSandbox(name: string, type: string, content: string | Promise<string>): Promise<boolean> {
  try {
    await runTrackedArtifactActivity({
      kind: 'file-open',
      label: `Open ${name}`,
      operation: async () =>
        assertIpcSuccess(window.api.artifact.openInWindow(type, await content), `Could not open ${name}`),
    });
    toast.success(`Opened ${name}`);
    return true;
  } catch (error) {
    toast.error(errorMessage(error));
    return false;
  }
}

export function download(name: string, mimeType: string, content: string): void {
  const href = URL.createObjectURL(new Blob([content], { type: mimeType }));
  Object.assign(document.createElement('a'), { href, download: name }).click();
  URL.revokeObjectURL(href);
}
