/*
 * Describes an image file in one line of text: its absolute path, size and MIME type. The handler
 * goes from cheap checks to the disk: the path is resolved, then judged by its extension and its
 * place, and only then is the file looked up. A check that fails throws, so the answer holds only
 * values that passed.
 */
import { stat } from 'node:fs/promises';
import { extname } from 'node:path';
import { errorMessage, IMAGE_MIME_TYPES, nativeTool, trimmedText, userDataPath } from '#services/base';
import { confineToWorkspace, resolveWorkspaceRelative } from '#services/exec';
import { objectSchema } from './schema';

/**
 * A file of exactly 20971520 bytes still passes.
 */
const VIEW_IMAGE_MAX_BYTES = 20 * 1024 * 1024;

const MIME_TYPES: Record<string, string> = {
  ...IMAGE_MIME_TYPES,
  '.bmp': 'image/bmp',
};

/** It only describes the file, and never reads its content. */
export const viewImageTool = nativeTool<{ path: string; description?: string }>(
  {
    name: 'view_image',
    title: 'View image',
    description:
      'Register a local image file as a viewable artifact. The path must lie inside the workspace or the user-data artifacts directory, the extension must be png, jpg, jpeg, gif, webp or bmp, and the file may be at most 20 MB. Returns the resolved absolute path, the size in bytes and the MIME type.',
    inputSchema: objectSchema(
      {
        path: { type: 'string', description: 'Absolute, or relative to the workspace root.' },
        description: { type: 'string', description: 'A caption of what the image shows.' },
      },
      ['path'],
    ),
    risks: ['read'],
    requiresApproval: false,
    parallelizable: true,
  },
  async (args, { workspacePath }) => {
    if (!trimmedText(args.path)) refuse('"path" is required and must be a non-empty string');
    const workspace = workspacePath || process.cwd();
    const path = resolveWorkspaceRelative(args.path, workspace);
    const mimeType = mimeTypeOf(path);
    // Lying inside one of the two folders is enough.
    if (!confineToWorkspace(path, workspace) && !confineToWorkspace(path, userDataPath('artifacts'))) {
      refuse(`path "${path}" is outside the workspace and the userData artifacts directory`);
    }
    // An empty caption would leave a space at the end, which trimEnd drops.
    return `Image at ${path} (${await sizeOf(path)} bytes, ${mimeType}). ${trimmedText(args.description)}`.trimEnd();
  },
);

function mimeTypeOf(path: string): string {
  // "shot.PNG" gives ".png". A name without an extension gives "(none)", which is no key of the
  // table and so ends in the refusal.
  const extension = extname(path).toLowerCase() || '(none)';
  const allowed = Object.keys(MIME_TYPES).join(', ');
  return (
    MIME_TYPES[extension] ?? refuse(`extension "${extension}" is not a supported image format. Allowed: ${allowed}`)
  );
}

async function sizeOf(path: string): Promise<number> {
  // stat follows links, so kind and size are those of the target.
  const file = await stat(path).catch((error) => refuse(`cannot stat "${path}": ${errorMessage(error)}`));
  if (!file.isFile()) refuse(`"${path}" is not a regular file`);
  if (file.size > VIEW_IMAGE_MAX_BYTES) {
    refuse(`file is ${file.size} bytes (>${VIEW_IMAGE_MAX_BYTES}). Refusing to register oversized image`);
  }
  return file.size;
}

/**
 * The return type never lets a call stand where a value is expected, as after "??" or in a catch.
 */
function refuse(reason: string): never {
  throw new Error(`view_image: ${reason}.`);
}
