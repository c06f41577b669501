type CodeArtifactType = 'html' | 'svg' | 'mermaid' | 'jsx';

const ARTIFACT_LANGUAGES = new Map<string, CodeArtifactType>([
  ['html', 'html'],
  ['svg', 'svg'],
  ['mermaid', 'mermaid'],
  ['jsx', 'jsx'],
  ['tsx', 'jsx'],
  ['react', 'jsx'],
]);
const SCRIPT_LANGUAGES = ['', 'javascript', 'typescript'];

const HTML_PAGE = /^\s*<(!DOCTYPE|!doctype|html)/;
const RETURNED_COMPONENT = /\breturn\s*(\(\s*)?<[A-Z]/;
/** Directly after a name, "<" opens a type argument, as in `Promise<Response>`. */
const COMPONENT_TAG = /(?<![\w$])<[A-Z][A-Za-z]*[\s/>]/;
const TAG_END = /<\/|\/>/;

/** The kind of artifact that a code block holds, if it holds one. The language is in lower case. */
export function detectArtifactType(code: string, language: string): CodeArtifactType | undefined {
  if (ARTIFACT_LANGUAGES.has(language)) return ARTIFACT_LANGUAGES.get(language);
  if (HTML_PAGE.test(code)) return 'html';
  if (!SCRIPT_LANGUAGES.includes(language) || !TAG_END.test(code)) return undefined;
  return RETURNED_COMPONENT.test(code) || COMPONENT_TAG.test(code) ? 'jsx' : undefined;
}
