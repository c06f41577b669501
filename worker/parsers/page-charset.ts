const HEADER_CHARSET = /charset\s*=\s*["']?([\w:.-]+)/i;
const META_CHARSET = /<meta\s[^<>]*?charset\s*=\s*["']?([\w:.-]+)/i;
const BYTE_ORDER_MARKS = Object.entries({ 'utf-8': '\xef\xbb\xbf', 'utf-16le': '\xff\xfe', 'utf-16be': '\xfe\xff' });

/** By the character set of the header, else of the byte-order mark, else of the meta element, else as UTF-8. */
export function decodePage(bytes: Uint8Array, contentType: string): string {
  const raw = Buffer.from(bytes).toString('latin1');
  const declared = [
    HEADER_CHARSET.exec(contentType)?.[1],
    BYTE_ORDER_MARKS.find(([, mark]) => raw.startsWith(mark))?.[0],
    // A meta element that can be read this way is not in UTF-16, whatever it says.
    META_CHARSET.exec(raw)?.[1]?.replace(/^utf-16.*/i, 'utf-8'),
  ];
  const decoder = declared.map(decoderFor).find(Boolean) ?? new TextDecoder();
  // As a stream, since the page may be cut within a character, and Node 20 otherwise takes windows-1252 for Latin-1.
  return decoder.decode(bytes, { stream: true });
}

function decoderFor(charset: string | undefined) {
  try {
    return charset === undefined ? undefined : new TextDecoder(charset);
  } catch {
    return undefined;
  }
}
