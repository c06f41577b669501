export const BLANK_PAGE = 'about:blank';
export const START_PAGE = 'https://www.google.com';

const REFUSED_SCHEME = /^(file|javascript|data|view-source|chrome|chrome-extension):/i;

/** The address to load for what a user or a model has typed: itself, a host over https, or else a web search. */
export function coerceUrl(typed: string): string {
  const text = typed.trim();
  if (text === '' || REFUSED_SCHEME.test(text)) return BLANK_PAGE;
  if (/^https?:\/\//i.test(text) || text.startsWith('about:')) return text;
  if (!/\s/.test(text) && text.slice(1, -1).includes('.')) return `https://${text}`;
  return `${START_PAGE}/search?q=${encodeURIComponent(text)}`;
}
