// Finds the files that an answer names: in its prose, and in the targets of its links.

export interface FileTarget {
  path: string;
  line?: number;
}

type AutolinkSegment = { kind: 'text'; value: string } | ({ kind: 'link'; raw: string } & FileTarget);

const EXTENSIONS = 'ts tsx js jsx mjs cjs md mdx json yaml yml toml css scss html sh py rs go java rb sql'.split(' ');
const PATH_LINE_RE = new RegExp(
  String.raw`(?<![\w/\\])([\w@.][\w./\\-]*\.(?:${EXTENSIONS.join('|')}))(?::(\d+))?(?![\w.])`,
  'g',
);
const PATH_CHARACTERS = /[\w./\\-]+/g;
/** The time that `PATH_LINE_RE` takes grows with the square of a run's length, and no real path is longer. */
const MAX_PATH_LENGTH = 512;

const SCHEME = /^[a-z][a-z\d+.-]*:/i;
/** The markdown parser hands over a backslash percent-encoded. */
const DRIVE_PATH = /^[a-z]:([/\\]|%5C)/i;
const NAME_WITH_LINE = /^[^:]+\.[a-z\d]+:\d+$/i;
const LINE_SUFFIX = /(?::|#L)(\d+)$/;

/** Cuts prose into text and the paths within it. */
export function autolinkText(text: string): AutolinkSegment[] {
  const searched = text.replace(PATH_CHARACTERS, (run) =>
    run.length > MAX_PATH_LENGTH ? ' '.repeat(run.length) : run,
  );
  const segments: AutolinkSegment[] = [];
  let end = 0;
  for (const { 0: raw, 1: path = '', 2: digits, index } of searched.matchAll(PATH_LINE_RE)) {
    const isInWebAddress = text.slice(Math.max(0, index - 12), index).includes('://');
    if (isInWebAddress) continue;
    if (index > end) segments.push({ kind: 'text', value: text.slice(end, index) });
    segments.push({ kind: 'link', raw, ...fileTarget(path, digits) });
    end = index + raw.length;
  }
  if (end < text.length) segments.push({ kind: 'text', value: text.slice(end) });
  return segments;
}

/** The local file that the target of a link names, if it names one. */
export function parseFileLink(target: string): FileTarget | undefined {
  const local = localPart(target);
  if (!local) return undefined;
  const suffix = LINE_SUFFIX.exec(local);
  const path = local.slice(0, suffix?.index);
  return path ? fileTarget(percentDecoded(path), suffix?.[1]) : undefined;
}

function localPart(target: string): string | undefined {
  if (target.startsWith('#') || target.startsWith('//')) return undefined;
  if (target.startsWith('file:')) {
    const url = URL.canParse(target) ? new URL(target) : undefined;
    return url && !url.host ? url.pathname.replace(/^\/(?=[a-z]:)/i, '') + url.hash : undefined;
  }
  return !SCHEME.test(target) || DRIVE_PATH.test(target) || NAME_WITH_LINE.test(target) ? target : undefined;
}

function fileTarget(path: string, digits?: string): FileTarget {
  const line = Number(digits);
  return Number.isSafeInteger(line) && line > 0 ? { path, line } : { path };
}

function percentDecoded(path: string): string {
  try {
    return decodeURIComponent(path);
  } catch {
    return path;
  }
}
