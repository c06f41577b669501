// Parses one document and ends. Each parser is loaded only by the thread that needs it.

import { parentPort, workerData } from 'node:worker_threads';
import { errorMessage, type ParseAnswer, type ParseInput, type ParseKind, type ParseOutput } from '#bridge';

/**
 * The mapped type ties each kind to its own input and output, and a new kind does not compile
 * until it has a parser here.
 */
const PARSERS: { [Kind in ParseKind]: (input: ParseInput<Kind>) => Promise<ParseOutput<Kind>> } = {
  pdf: async (input) => (await import('./parsers/pdf')).readPdf(input),
  docx: async (input) => (await import('./parsers/docx')).readDocx(input),
  page: async (input) => (await import('./parsers/page')).readPage(input),
};

async function parse<Kind extends ParseKind>(kind: Kind, input: ParseInput<Kind>): Promise<ParseAnswer<Kind>> {
  try {
    // The await must stand inside the try: without it, a rejected import or parse would escape the
    // catch and no answer would be posted.
    return { output: await PARSERS[kind](input) };
  } catch (error) {
    return { error: errorMessage(error) };
  }
}

parentPort?.postMessage(await parse(workerData.kind, workerData.input));
