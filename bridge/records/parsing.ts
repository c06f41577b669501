/**
 * What the document worker can parse. A new kind needs an entry here, a parser in worker/document.worker.ts and a
 * time limit in services/base/parse-in-worker.ts.
 */
interface ParseJobs {
  /** The text of every page. Without `lineBreaks` the pieces of a page are joined by spaces. */
  pdf: { input: { path: string; lineBreaks: boolean }; output: string[] };
  docx: { input: { path: string }; output: string };
  /** The main text of an HTML page. `contentType` is the header's value, or empty. */
  page: {
    input: { bytes: Uint8Array; contentType: string };
    output: { text: string; title: string; byline?: string; publishedAt?: string };
  };
}

export type ParseKind = keyof ParseJobs;
export type ParseInput<Kind extends ParseKind> = ParseJobs[Kind]['input'];
export type ParseOutput<Kind extends ParseKind> = ParseJobs[Kind]['output'];
export type ParseAnswer<Kind extends ParseKind> = { output: ParseOutput<Kind> } | { error: string };
