const SVG_NAMESPACE = 'http://www.w3.org/2000/svg';
const XLINK_NAMESPACE = 'http://www.w3.org/1999/xlink';
/** More bytes than this, spread into one call, overflow the stack. */
const SLICE_BYTES = 16_384;
const MAX_DRAWN_ELEMENTS = 30_000;

export function svgDataUrl(svg: string): string {
  const bytes = new TextEncoder().encode(withNamespaces(svg));
  let binary = '';
  for (let start = 0; start < bytes.length; start += SLICE_BYTES) {
    binary += String.fromCharCode(...bytes.subarray(start, start + SLICE_BYTES));
  }
  return `data:image/svg+xml;base64,${btoa(binary)}`;
}

/** Models write SVG as it stands in a web page. An image does not load without its namespaces. */
function withNamespaces(svg: string): string {
  return svg.replace(/<svg\b((?:[^>"']|"[^"]*"|'[^']*')*)/, (_, attributes: string) => {
    const main = /\sxmlns\s*=/.test(attributes) ? '' : ` xmlns="${SVG_NAMESPACE}"`;
    const lacksXlink = svg.includes('xlink:') && !/\sxmlns:xlink\s*=/.test(attributes);
    return `<svg${main}${lacksXlink ? ` xmlns:xlink="${XLINK_NAMESPACE}"` : ''}${attributes}`;
  });
}

/**
 * A `use` element, a mask, a pattern or a marker draws a copy of an element, which may hold more of them. Two
 * kilobytes can so grow to millions of elements, and the browser draws an image on the page's own thread.
 */
export function isTooComplex(svg: string): boolean {
  const image = new DOMParser().parseFromString(withNamespaces(svg), 'image/svg+xml');
  const sizes = new Map<Element, number>();

  function sizeOf(element: Element): number {
    const known = sizes.get(element);
    if (known) return known;
    // An element that is met again while it is being measured copies itself.
    sizes.set(element, Number.POSITIVE_INFINITY);
    const drawn = [...element.children].map((child) => ({ original: child, times: 1 })).concat(copiesBy(element));
    const size = drawn.reduce((sum, { original, times }) => sum + times * sizeOf(original), 1);
    sizes.set(element, size);
    return size;
  }

  return sizeOf(image.documentElement) > MAX_DRAWN_ELEMENTS;
}

function copiesBy(element: Element): { original: Element; times: number }[] {
  const references = [...element.attributes].flatMap(({ name, value }) =>
    [...value.matchAll(/url\(\s*['"]?#([^'")\s]+)/g)].map(([, id = '']) => ({ name, id })),
  );
  if (element.localName === 'use') references.push({ name: 'href', id: usedId(element) });

  return references.flatMap(({ name, id }) => {
    const original = element.ownerDocument.getElementById(id);
    if (!original || original.localName.endsWith('Gradient')) return [];
    const atEveryCorner = original.localName === 'marker' && !/-(start|end)$/.test(name);
    const outline = element.getAttribute('d') ?? element.getAttribute('points') ?? '';
    return { original, times: (atEveryCorner && outline.match(/\d+/g)?.length) || 1 };
  });
}

function usedId(use: Element): string {
  const reference = use.getAttribute('href') ?? use.getAttributeNS(XLINK_NAMESPACE, 'href') ?? '';
  return decodeURIComponent(new URL(reference, location.href).hash.slice(1));
}
