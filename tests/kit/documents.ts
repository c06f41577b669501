// PDF and DOCX files for the indexing of documents, sound and hostile.

import { deflateSync } from 'node:zlib';
import JSZip from 'jszip';

/** `body` is the XML of its paragraphs. */
export function docxOf(body: string): Promise<Buffer> {
  const namespace = 'http://schemas.openxmlformats.org/wordprocessingml/2006/main';
  const xml = `<w:document xmlns:w="${namespace}"><w:body>${body}</w:body></w:document>`;
  return new JSZip().file('word/document.xml', xml).generateAsync({ type: 'nodebuffer', compression: 'DEFLATE' });
}

export const docxParagraph = (text: string) => `<w:p><w:r><w:t>${text}</w:t></w:r></w:p>`;

/** Some 200 KB that unpack to 68 MB. */
export const hostileDocx = () => docxOf(docxParagraph('a').repeat(2_000_000));

/** A page for each list of lines. Pages that are the same list share one stream. */
export function pdfOf(pages: string[][]): Buffer {
  const contents = [...new Set(pages)];
  const font = '<</Font<</F<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>>>>>';
  const kids = pages.map((_, index) => `${3 + contents.length + index} 0 R`).join(' ');
  const objects = [
    '<</Type/Catalog/Pages 2 0 R>>',
    `<</Type/Pages/Kids[${kids}]/Count ${pages.length}>>`,
    ...contents.map((lines) => {
      const drawing = lines.map((line, index) => `BT /F 1 Tf 9 ${190 - (index % 2) * 9} Td (${line}) Tj ET\n`).join('');
      const stream = deflateSync(drawing).toString('latin1');
      return `<</Length ${stream.length}/Filter/FlateDecode>>\nstream\n${stream}\nendstream`;
    }),
    ...pages.map((lines) => {
      const stream = `${3 + contents.indexOf(lines)} 0 R`;
      return `<</Type/Page/Parent 2 0 R/MediaBox[0 0 900 200]/Contents ${stream}/Resources${font}>>`;
    }),
  ];
  const body = objects.map((object, index) => `${index + 1} 0 obj\n${object}\nendobj\n`).join('');
  return Buffer.from(`%PDF-1.4\n${body}trailer\n<</Root 1 0 R>>\n%%EOF\n`, 'latin1');
}

/** Some 40 KB whose 200 pages all draw the same megabyte of text. */
export const hostilePdf = () => pdfOf(Array(200).fill(Array(20_000).fill('word '.repeat(10))));
