import { readFile } from 'node:fs/promises';
import { getDocumentProxy } from 'unpdf';
import type { ParseInput } from '#bridge';
import { refuseTooMuchText } from './text-limit';

export async function readPdf({ path, lineBreaks }: ParseInput<'pdf'>): Promise<string[]> {
  const document = await getDocumentProxy(new Uint8Array(await readFile(path)), { verbosity: 0 });
  const pages: string[] = [];
  let characters = 0;
  for (let number = 1; number <= document.numPages; number++) {
    const { items } = await (await document.getPage(number)).getTextContent();
    const pieces = items.filter((item) => 'str' in item);
    const text = lineBreaks
      ? pieces.map(({ str, hasEOL }) => (hasEOL ? `${str}\n` : str)).join('')
      : pieces.map(({ str }) => str).join(' ');
    characters += text.length;
    refuseTooMuchText(characters);
    pages.push(text);
  }
  return pages;
}
