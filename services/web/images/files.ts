/*
 * Checks and loads image files named by a path, and stores generated ones under
 * userData/artifacts/images. `validateExistingImagePath` settles which file a path leads to, and
 * `readImageFile` should get the path it returns, not the one first given. The validator also
 * accepts the artifacts folder, so an image written by `saveImage` can serve as input again.
 */
import { randomInt } from 'node:crypto';
import { existsSync } from 'node:fs';
import { mkdir, readFile, stat, writeFile } from 'node:fs/promises';
import { basename, extname, join } from 'node:path';
import { IMAGE_MIME_TYPES, trimmedText, userDataPath } from '#services/base';
import { confineToWorkspace, resolveWorkspaceRelative } from '#services/exec';

const MAX_IMAGE_BYTES = 25 * 1024 * 1024;
const EXTENSIONS = ['.png', '.jpg', '.jpeg', '.webp'];

export interface GeneratedImage {
  bytes: Buffer;
  mimeType: string;
}

/** Where a tool's path argument really leads. The file is about to be uploaded, so no link may lead out. */
export function validateExistingImagePath(label: string, given: string, workspace: string): string {
  if (!trimmedText(given)) throw new Error(`${label} is required`);
  // Refuses two dots anywhere, even inside a name such as "a..b.png".
  if (given.includes('..')) throw new Error(`${label} must not contain ".." segments`);
  const path = resolveWorkspaceRelative(given, workspace);
  if (!existsSync(path)) throw new Error(`${label} not found at ${path}`);
  const extension = extname(path).toLowerCase();
  if (!EXTENSIONS.includes(extension)) {
    throw new Error(`${label} extension must be .png, .jpg, .jpeg, or .webp (got "${extension}")`);
  }
  const real = confineToWorkspace(path, workspace) ?? confineToWorkspace(path, userDataPath('artifacts'));
  if (!real) throw new Error(`${label} must be inside the workspace or userData/artifacts (got ${path})`);
  return real;
}

export async function readImageFile(path: string): Promise<File> {
  const file = await stat(path).catch(() => null);
  if (!file) throw new Error(`image file not found: ${path}`);
  if (!file.isFile()) throw new Error(`not a file: ${path}`);
  // Tested before the file is read, so that an oversized one is never loaded into memory. A file
  // of exactly 26214400 bytes still passes.
  if (file.size > MAX_IMAGE_BYTES) throw new Error(`image file too large (${file.size} bytes, max ${MAX_IMAGE_BYTES})`);
  // A link that is named like an image may have led to another kind of file.
  const extension = extname(path).toLowerCase();
  if (!EXTENSIONS.includes(extension)) {
    throw new Error(`unsupported image extension for ${path} (allowed: ${EXTENSIONS.join(', ')})`);
  }
  return new File([await readFile(path)], basename(path), { type: IMAGE_MIME_TYPES[extension] });
}

/** Answers the path of the new file. */
export async function saveImage(kind: 'gen' | 'edit' | 'var', { bytes, mimeType }: GeneratedImage): Promise<string> {
  const folder = userDataPath('artifacts', 'images');
  // Six random base-36 digits keep two images saved in the same millisecond from sharing a name.
  const suffix = Array.from({ length: 6 }, () => randomInt(36).toString(36)).join('');
  // The order of `EXTENSIONS` decides when two share a type, so a JPEG is saved as .jpg. An
  // unlisted type gets .png, with its bytes unchanged.
  const extension = EXTENSIONS.find((one) => IMAGE_MIME_TYPES[one] === mimeType) ?? '.png';
  const path = join(folder, `img-${kind}-${Date.now()}-${suffix}${extension}`);
  await mkdir(folder, { recursive: true });
  await writeFile(path, bytes);
  return path;
}
