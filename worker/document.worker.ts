// Extracts the text of one PDF file.

import { readFile } from 'node:fs/promises';
import { parentPort, workerData } from 'node:worker_threads';
import { extractText, getDocumentProxy } from 'unpdf';
import { errorMessage, type PdfTextAnswer } from '#bridge';

async function extract(path: string): Promise<PdfTextAnswer> {
  try {
    const document = await getDocumentProxy(new Uint8Array(await readFile(path)), { verbosity: 0 });
    return { pages: (await extractText(document)).text };
  } catch (error) {
    return { error: errorMessage(error) };
  }
}

parentPort?.postMessage(await extract(workerData));
