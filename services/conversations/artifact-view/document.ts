/*
 * Turns the source of an artifact into one HTML page that carries a content security policy. The
 * type picks the route: an HTML source that brings its own html or head tag keeps its structure
 * and has the policy spliced in, while everything else becomes the body of a page built here.
 * Diagrams and components also load vendor scripts from the installed resources by file address.
 */
import { pathToFileURL } from 'node:url';
import { resourcePath } from '#services/base';

/**
 * The value stands in a double-quoted attribute, so it can hold no double quotes. The inline
 * styles and scripts written below need 'unsafe-inline'; form-action is listed because default-src
 * does not cover it.
 */
const CSP =
  "default-src 'self' 'unsafe-inline' 'unsafe-eval'; connect-src 'none'; img-src 'self' data:; form-action 'none';";
const POLICY = `<meta http-equiv="Content-Security-Policy" content="${CSP}">`;

const PAGE_STYLE = 'body{margin:0;padding:16px;background:#1a1a2e;color:#e8e8e8;font-family:system-ui,sans-serif}';
const CENTRED = 'body{box-sizing:border-box;min-height:100vh;display:flex;align-items:center;justify-content:center}';
/**
 * The 32px are the body's padding, 16px above and 16px below, so a tall picture fits without
 * scrolling.
 */
const SVG_STYLE = `${CENTRED}body>svg{max-width:100%;max-height:calc(100vh - 32px)}`;
const DIAGRAM_STYLE = `${CENTRED}.mermaid{flex:1;min-width:0;margin:0;text-align:center}`;
const TEXT_STYLE = 'body{font-family:ui-monospace,monospace;white-space:pre-wrap;overflow-wrap:anywhere}';

// A policy counts only in the head, and only for what follows it. So these match no more than is certain to leave
// the parser before the head: white space as HTML knows it, and a tag whose end no quotation mark can disguise.
const SPACE = '[ \\t\\n\\f\\r]';
const DOCTYPE = `${SPACE}*(?:<!doctype[^>]*>${SPACE}*)?`;
/**
 * A quoted value may contain ">", a bare one only word characters and hyphens: `<html data-a="1 >
 * 0">` matches, `<html lang=a/b>` does not.
 */
const HTML_TAG = `<html(?:${SPACE}+[\\w:-]+(?:=(?:"[^"]*"|'[^']*'|[\\w-]+))?)*${SPACE}*>`;
const UP_TO_HEAD = new RegExp(`^${DOCTYPE}(?:${HTML_TAG}${SPACE}*)?<head>`, 'i');
const UP_TO_HTML = new RegExp(`^${DOCTYPE}${HTML_TAG}`, 'i');

/** Its first line ends a "<!--" of the source, after which the parser may overlook the end of the script. */
const MOUNT_COMPONENT = `
// -->
;((Component, root) => {
  const showError = (error) => setTimeout(() => { root.textContent = error?.message ?? String(error); });
  if (Component) window.ReactDOM.createRoot(root, { onUncaughtError: showError }).render(window.React.createElement(Component));
})(typeof App !== 'undefined' ? App : window.default_1, document.getElementById('root'));
`;

export function buildHtmlDoc(type: string, content: string): string {
  switch (type) {
    case 'html':
      return htmlDocument(content);
    case 'svg':
      return fullDocument(content, SVG_STYLE);
    case 'mermaid':
      return fullDocument(diagramBody(content), DIAGRAM_STYLE);
    case 'jsx':
    case 'react':
      return fullDocument(componentBody(content));
    default:
      // The ampersand goes first, or the one in a fresh "&lt;" would be escaped again.
      return fullDocument(content.replaceAll('&', '&amp;').replaceAll('<', '&lt;'), TEXT_STYLE);
  }
}

function htmlDocument(content: string): string {
  // This may also find a tag inside a comment or a script. It only chooses the pattern; the
  // anchored match decides.
  const hasHead = content.includes('<head>');
  if (!hasHead && !content.includes('<html')) return fullDocument(content);

  const [opening] = (hasHead ? UP_TO_HEAD : UP_TO_HTML).exec(content) ?? [];
  // With no certain opening, the policy goes ahead of the whole source, and the parser opens a
  // head for it by itself.
  if (!opening) return `<!DOCTYPE html>${POLICY}${content}`;
  return opening + (hasHead ? POLICY : `<head>${POLICY}</head>`) + content.slice(opening.length);
}

function diagramBody(source: string): string {
  // "A-->B" is written as "A--&gt;B" and reads as the original text again in the element. The
  // library must load before the call that initializes it.
  return `<pre class="mermaid">${source.replaceAll('<', '&lt;').replaceAll('>', '&gt;')}</pre>
${vendorScript('mermaid.js')}
<script>mermaid.initialize({ startOnLoad: true, theme: 'dark' });</script>`;
}

function componentBody(source: string): string {
  // The root element comes first because the mounting code looks it up. That code shares the
  // script with the source, so it can see `App`. A "</script" in the source would end the element
  // early; as "<\/script" it means the same within a JavaScript string.
  return `<div id="root"></div>
${vendorScript('component-runtime.js')}
${vendorScript('jsx-transform.js')}
<script type="text/babel" data-type="module">${source.replace(/<\/(script)/gi, '<\\/$1')}${MOUNT_COMPONENT}</script>`;
}

function fullDocument(body: string, style = ''): string {
  // The specific style follows the general one so that it wins, as the monospace font does for
  // text. The body goes in as it is, so escaping is up to the caller.
  return `<!DOCTYPE html><html><head>${POLICY}<style>${PAGE_STYLE}${style}</style></head><body>${body}</body></html>`;
}

function vendorScript(name: string): string {
  return `<script src="${pathToFileURL(resourcePath('vendor', name))}"></script>`;
}
