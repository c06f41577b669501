/*
 * These cases pin where the policy lands for each shape of source, and how sources and vendor
 * addresses are written into the page.
 */
import { expect, test } from 'vitest';
import { useDesktop } from '#tests/desktop';
import { buildHtmlDoc } from './document';

const desktop = useDesktop();

const POLICY = `<meta http-equiv="Content-Security-Policy" content="default-src 'self' 'unsafe-inline' 'unsafe-eval'; connect-src 'none'; img-src 'self' data:; form-action 'none';">`;

// A string replacement would expand "$&", and the quoted ">" must not pass for the end of the tag.
test.each([
  ['<head><title>a</title></head>', `<head>${POLICY}<title>a</title></head>`],
  ['\n<!DOCTYPE html>\n<html lang="en">\n<head></head>', `\n<!DOCTYPE html>\n<html lang="en">\n<head>${POLICY}</head>`],
  ['<html data-a="1 > 0"><body>$&', `<html data-a="1 > 0"><head>${POLICY}</head><body>$&`],
])('the policy joins a plain opening: %j', (content, expected) => {
  expect(buildHtmlDoc('html', content)).toBe(expected);
});

// The no-break space in the last row is text to an HTML parser, so it opens the body and the head
// after it comes too late.
test.each([
  '<!-- <head> --><script>go()</script>',
  '<!-- <html> --><script>go()</script>',
  '<script>go("<head>")</script>',
  '<html><script>go()</script><head></head>',
  '<html title="><head>"><script>go()</script>',
  '\u00a0<html><head></head>',
])('the policy comes before anything else: %j', (content) => {
  expect(buildHtmlDoc('html', content)).toBe(`<!DOCTYPE html>${POLICY}${content}`);
});

// The search for the tags heeds case, so capital ones count as a fragment.
test.each(['<p>a</p>', '<HTML><HEAD></HEAD></HTML>'])('%j is wrapped in a full document', (content) => {
  const document = buildHtmlDoc('html', content);
  expect(document).toContain(`<!DOCTYPE html><html><head>${POLICY}<style>`);
  expect(document).toContain(`<body>${content}</body>`);
});

// Unescaped, "#" would begin a fragment and "%" an escape.
test.runIf(process.platform !== 'win32')('a vendor address survives any installation path', () => {
  desktop.app.paths.resources = '/opt/c# 100%';
  expect(buildHtmlDoc('mermaid', 'graph')).toContain('src="file:///opt/c%23%20100%25/vendor/mermaid.js"');
});
