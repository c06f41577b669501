/*
 * Extracts a Word document's plain text, refuses it if too long, and makes all line ends "\n".
 */
import mammoth from 'mammoth';
import type { ParseInput } from '#bridge';
import { refuseTooMuchText } from './text-limit';

export async function readDocx({ path }: ParseInput<'docx'>): Promise<string> {
  const { value: text } = await mammoth.extractRawText({ path });
  refuseTooMuchText(text.length);
  return text.replace(/\r\n?/g, '\n');
}
