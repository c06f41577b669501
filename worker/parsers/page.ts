// A web page without its furniture: the text of the main content, and who wrote it when.

import { DomUtils, parseDocument } from 'htmlparser2';
import { capText, cutText, type ParseInput, type ParseOutput } from '#bridge';
import { decodePage } from './page-charset';

type Document = ReturnType<typeof parseDocument>;
type Node = Document['children'][number];
type Element = NonNullable<ReturnType<typeof DomUtils.findOne>>;

const MAX_TEXT_CHARS = 30_000;
const MAX_BYLINE_CHARS = 120;
/** An article that is not longer is taken for a teaser. */
const TEASER_CHARS = 200;

const BOILERPLATE_TAGS = new Set('script style noscript template nav footer aside form iframe svg'.split(' '));
const BOILERPLATE_NAMES =
  /\b(nav|menu|footer|header|sidebar|ads?|advert|comments?)\b|\b(cookie|newsletter|share|social|subscribe|related|promo)/i;
/** Pages often have no white space between these, and their words would run together. */
const BLOCK_TAG =
  /^(article|blockquote|br|d[dlt]|div|figcaption|h[1-6r]|header|li|main|[ou]l|p|pre|section|table|title|tr)$/;

/**
 * Pruning changes the tree in place and comes first, so the title, byline and date are also looked
 * for only in what is left. A heading inside a removed banner is not found, and the title element
 * serves instead.
 */
export function readPage({ bytes, contentType }: ParseInput<'page'>): ParseOutput<'page'> {
  const document = parseDocument(decodePage(bytes, contentType));
  pruneBoilerplate(document);
  return { ...extractMeta(document), text: capText(collectText(pickMain(document)), MAX_TEXT_CHARS) };
}

function pruneBoilerplate(document: Document): void {
  prune(
    document,
    ({ name, attribs }) => BOILERPLATE_TAGS.has(name) || (name === 'header' && attribs.role === 'banner'),
  );

  // The class of a wrapper tells of the layout within it, as in "has-sidebar".
  const wrappers = new Set<Node>();
  // Collects the first main element and all its ancestors, which the second pass must spare: a
  // body wrapper with the class "has-sidebar" matches the names, and removing it would take the
  // article along.
  for (let at: Node | null = first(document, 'main'); at; at = at.parent) wrappers.add(at);
  prune(document, (element) => {
    const { name, attribs } = element;
    if (name === 'html' || name === 'body' || wrappers.has(element)) return false;
    return BOILERPLATE_NAMES.test(`${attribs.class ?? ''} ${attribs.id ?? ''}`);
  });
}

function prune(document: Document, isUnwanted: (element: Element) => boolean): void {
  // The matches are gathered in full before the first is removed, so the search does not walk a
  // changing tree.
  for (const element of DomUtils.findAll(isUnwanted, document)) DomUtils.removeElement(element);
}

function pickMain(document: Document): Node {
  const candidates = [first(document, 'article'), first(document, 'main'), firstWith(document, 'role', 'main')];
  // The order is article, main, then the main role. A missing element counts as length 0, and one
  // of exactly 200 characters is still passed over. A fragment without a body falls back to the
  // whole document.
  return candidates.find((element) => oneLine(element).length > TEASER_CHARS) ?? first(document, 'body') ?? document;
}

function extractMeta(document: Document) {
  const find = (test: (element: Element) => boolean) => DomUtils.findOne(test, document);
  const meta = (key: string, value: string) =>
    find(({ name, attribs }) => name === 'meta' && attribs[key] === value)?.attribs.content?.trim();
  // The class must hold the whole word: "post byline" counts, "byline-date" does not.
  const namesAuthor = ({ attribs }: Element) =>
    /(^|\s)(byline|author)(\s|$)/.test(attribs.class ?? '') || attribs.itemprop === 'author';

  // With || an empty text falls through to the next source just as a missing one does.
  const byline = meta('name', 'author') || oneLine(firstWith(document, 'rel', 'author')) || oneLine(find(namesAuthor));
  const time = find(({ name, attribs }) => name === 'time' && 'datetime' in attribs);
  return {
    title: oneLine(first(document, 'h1')) || oneLine(first(document, 'title')) || meta('property', 'og:title') || '',
    byline: cutText(byline, MAX_BYLINE_CHARS) || undefined,
    publishedAt: time?.attribs.datetime?.trim() || meta('property', 'article:published_time') || undefined,
  };
}

function first(document: Document, tag: string): Element | null {
  return DomUtils.findOne(({ name }) => name === tag, document);
}

function firstWith(document: Document, attribute: string, value: string): Element | null {
  return DomUtils.findOne(({ attribs }) => attribs[attribute] === value, document);
}

/**
 * The order of the steps matters. Runs of spaces shrink to one first, so that removing a single
 * space after each line break empties blank lines; only then can three or more breaks be seen as a
 * run. "a\\n  \\n \\nb" becomes "a\\n\\nb".
 */
function collectText(node: Node): string {
  return textOf(node)
    .replace(/\r\n?/g, '\n')
    .replace(/[ \t]+/g, ' ')
    .replaceAll('\n ', '\n')
    .replace(/\n{3,}/g, '\n\n')
    .trim();
}

function oneLine(node: Node | null): string {
  return node ? textOf(node).replace(/\s+/g, ' ').trim() : '';
}

/**
 * Builds the text from the leaves up, putting breaks around block elements and a space after each
 * table cell. Two paragraphs "a" and "b" give "\\na\\n\\nb\\n", and the cells "3" and "kg" give "3
 * kg " instead of "3kg".
 */
function textOf(node: Node): string {
  if (!('children' in node)) return DomUtils.textContent(node);
  const text = node.children.map(textOf).join('');
  const tag = 'name' in node ? node.name : '';
  if (tag === 'td' || tag === 'th') return `${text} `;
  return BLOCK_TAG.test(tag) ? `\n${text}\n` : text;
}
