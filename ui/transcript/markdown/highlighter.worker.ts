// Colours code in a thread of its own: the first use of a grammar compiles its patterns, which can take seconds.

import { createHighlighterCoreSync } from 'shiki/core';
import { createJavaScriptRegexEngine } from 'shiki/engine/javascript';
import theme from 'shiki/themes/one-dark-pro.mjs';
import { grammars } from './grammars';

export interface ColouredSpan {
  text: string;
  colour?: string;
}

export interface HighlightJob {
  code: string;
  language: string;
}

/** Minified code would take long, and colours do not make it readable. */
const MAX_LINE_LENGTH = 2000;

const highlighter = createHighlighterCoreSync({
  themes: [theme],
  langs: [],
  // The page's content policy allows no WebAssembly, which the other engine needs.
  engine: createJavaScriptRegexEngine({ forgiving: true }),
});

self.onmessage = async ({ data, ports: [reply] }: MessageEvent<HighlightJob>) => {
  reply?.postMessage(await colour(data).catch(() => []));
};

/** The spans, put together, are the beginning of the code exactly. A language without a grammar gives none. */
async function colour({ code, language }: HighlightJob): Promise<ColouredSpan[]> {
  const grammar = grammars.get(language);
  if (!grammar) return [];
  await highlighter.loadLanguage(grammar);
  const lines = highlighter.codeToTokensBase(code, {
    lang: language,
    theme: 'one-dark-pro',
    tokenizeMaxLineLength: MAX_LINE_LENGTH,
    // The limit would count the compiling too, and leave the first line half coloured.
    tokenizeTimeLimit: 0,
  });

  const spans: ColouredSpan[] = [];
  let end = 0;
  for (const { offset, content, color } of lines.flat()) {
    const text = code.slice(end, offset + content.length);
    const last = spans.at(-1);
    if (last && (last.colour === color || !text.trim())) last.text += text;
    else spans.push({ text, colour: color });
    end += text.length;
  }
  return spans;
}
