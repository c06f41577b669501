// What a server may send, and be sent, about resources. An answer beyond a bound is refused whole, never cut.

const MCP_RESOURCE_LIMITS = {
  maxUriBytes: 8192,
  maxCursorBytes: 4096,
  maxPageItems: 500,
  maxPageBytes: 512 * 1024,
  maxContentItems: 32,
  maxContentBytes: 4 * 1024 * 1024,
} as const;

const { maxUriBytes, maxCursorBytes, maxPageItems, maxPageBytes, maxContentItems, maxContentBytes } =
  MCP_RESOURCE_LIMITS;

class McpResourceBoundsError extends Error {
  override name = 'McpResourceBoundsError';
}

/**
 * Returns the text as given, not the parser's form, so a server gets the very URI that was asked
 * for. The size check comes before the parse because the last error quotes the URI.
 */
export function validateResourceUri(uri: unknown): string {
  if (typeof uri !== 'string' || !uri) throw new TypeError('MCP resource URI must be a non-empty string');
  // Counts UTF-8 bytes, not characters: `a:` and 4095 times `é` make 2 + 8190 = 8192, which still
  // passes.
  if (Buffer.byteLength(uri) > maxUriBytes) {
    throw new McpResourceBoundsError(`MCP resource URI exceeds the ${maxUriBytes}-byte limit`);
  }
  if (uri !== uri.trim() || hasControlCharacters(uri)) {
    throw new TypeError('MCP resource URI contains whitespace or control characters');
  }
  try {
    new URL(uri);
  } catch {
    throw new TypeError(`Invalid MCP resource URI: ${uri}`);
  }
  return uri;
}

/** The bridge may turn an argument that was left out into null. */
export function validateCursor(cursor: unknown): string | undefined {
  // No cursor means the first page. An empty string is not taken for a missing cursor and fails
  // the next check.
  if (cursor === undefined || cursor === null) return undefined;
  if (typeof cursor !== 'string' || !cursor || Buffer.byteLength(cursor) > maxCursorBytes) {
    throw new McpResourceBoundsError(`MCP cursor must be 1 to ${maxCursorBytes} bytes`);
  }
  if (hasControlCharacters(cursor)) throw new TypeError('MCP cursor contains control characters');
  return cursor;
}

export function assertBoundedPage(kind: 'resource' | 'resource template', items: unknown[]): void {
  // The count goes first, so a page with too many items is refused before it is serialised.
  assertAtMost(`MCP ${kind} page`, items.length, 'items', maxPageItems);
  assertAtMost(`MCP ${kind} page`, jsonBytes(items), 'bytes', maxPageBytes);
}

export function assertBoundedContents(contents: { uri?: unknown }[]): void {
  assertAtMost('MCP resource', contents.length, 'content items', maxContentItems);
  // An item without a URI fails here too, as `undefined` is not a string.
  for (const { uri } of contents) validateResourceUri(uri);
  assertAtMost('MCP resource', jsonBytes(contents), 'bytes', maxContentBytes);
}

function assertAtMost(source: string, count: number, unit: string, limit: number): void {
  if (count > limit) throw new McpResourceBoundsError(`${source} returned ${count} ${unit}; limit is ${limit}`);
}

const jsonBytes = (value: unknown) => Buffer.byteLength(JSON.stringify(value));
const hasControlCharacters = (text: string) => [...text].some((character) => character < ' ' || character === '\x7f');
