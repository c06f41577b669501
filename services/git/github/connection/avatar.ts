import { perRun } from '#platform';
import { IMAGE_MIME_TYPES } from '#services/base';

/** The status waits for the picture. */
const LIMIT_MS = 3000;
/** Twice the size that it is shown in, for dense screens. */
const SIZE_PX = 64;

const latest = perRun(() => ({ address: '', dataUrl: '' }));

/** The page may load no remote image, so the picture is fetched here, without the token. Null on any failure. */
export async function avatarDataUrl(address?: string): Promise<string | null> {
  if (!address) return null;
  if (latest().address === address) return latest().dataUrl;
  const dataUrl = await download(address).catch(() => null);
  if (dataUrl) Object.assign(latest(), { address, dataUrl });
  return dataUrl;
}

async function download(address: string): Promise<string | null> {
  const url = new URL(address);
  url.searchParams.set('s', `${SIZE_PX}`);
  const response = await fetch(url, { signal: AbortSignal.timeout(LIMIT_MS) });
  const picture = await response.blob();
  if (!response.ok || !Object.values(IMAGE_MIME_TYPES).includes(picture.type)) return null;
  return `data:${picture.type};base64,${Buffer.from(await picture.arrayBuffer()).toString('base64')}`;
}
