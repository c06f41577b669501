const KB = 1024;
const MB = 1024 * KB;
const GB = 1024 * MB;

/** Finer than the kit's `formatSize`, so that a file is seen to grow. A dash stands for a file that is not there. */
export function formatBytes(bytes: number | null | undefined): string {
  if (bytes === null || bytes === undefined) return '—';
  if (bytes < KB) return `${bytes} B`;
  if (bytes < MB) return `${(bytes / KB).toFixed(1)} KB`;
  return bytes < GB ? `${(bytes / MB).toFixed(1)} MB` : `${(bytes / GB).toFixed(2)} GB`;
}
