import { desktop } from '#platform';

/** Opens a web address in the system's browser. */
export async function openExternal(url: unknown): Promise<void> {
  if (typeof url !== 'string' || !/^https?:\/\//.test(url)) throw new Error('URL must start with http:// or https://');
  await desktop().opener.url(url);
}
