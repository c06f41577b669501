// The first nodes of a page's DOM or accessibility tree.

import type { Protocol } from 'devtools-protocol';
import { clampInteger } from '#services/base';
import { boundedText, REDACTED } from '../observer/redact';
import type { Caller, TabArgs } from '../sessions/commands';
import { attach, type InspectedPage, readSteadily, withinResultSize } from './page';

const DEFAULT_NODES = 200;
const MAX_NODES = 500;
const MAX_ATTRIBUTES = 32;
const MAX_PROPERTIES = 24;
const MAX_PROPERTY_NAME = 120;

/**
 * The tool schema offers the same list as its enum, so a name added here is both accepted and
 * advertised.
 */
export const COMPUTED_STYLE_ALLOWLIST = [
  ...['display', 'visibility', 'position', 'width', 'height', 'color', 'background-color'],
  ...['font-family', 'font-size', 'font-weight', 'overflow', 'z-index'],
];

interface SnapshotArgs extends TabArgs {
  kind?: 'dom' | 'accessibility';
  max_nodes?: number;
  computed_styles?: string[];
}

export async function captureDomSnapshot(args: SnapshotArgs, caller?: Caller) {
  const page = attach(args, caller);
  const { kind = 'dom' } = args;
  const cap = clampInteger(args.max_nodes, DEFAULT_NODES, 1, MAX_NODES);
  // Drops repeats but keeps the order: ['color', 'width', 'color'] becomes ['color', 'width']. A
  // missing argument gives an empty list.
  const styles = [...new Set(args.computed_styles)];
  // Styles are read for the DOM only, so with kind accessibility the list is neither checked nor
  // used.
  if (kind === 'dom' && styles.some((name) => !COMPUTED_STYLE_ALLOWLIST.includes(name))) {
    throw new Error('computed_styles contains a property outside the fixed allowlist');
  }
  const snapshot = await readSteadily(page, async () => ({
    kind,
    ...(kind === 'dom' ? await readDom(page, cap, styles) : await readAccessibilityTree(page, cap)),
  }));
  return withinResultSize(snapshot, `${kind} snapshot`);
}

/**
 * The snapshot comes in columns: entry 5 of nodeName, parentIndex and attributes all describe node
 * 5, and texts are indexes into the shared strings table. Only the first document is read. With no
 * document at all, the defaults lead to an empty node list.
 */
async function readDom({ send }: InspectedPage, cap: number, computedStyles: string[]) {
  const { documents, strings } = await send('DOMSnapshot.captureSnapshot', { computedStyles });
  const { documentURL, title, baseURL, nodes: columns = {}, layout } = documents[0] ?? {};
  const { nodeName: names = [] } = columns;
  const decode = stringDecoder(strings);

  const nodes = names.slice(0, cap).map((name, index) => {
    // Layout has rows only for nodes that are laid out. With nodeIndex [0, 1, 4], node 4 has row
    // 2, while node 2 gets -1 and therefore no bounds. Its styles keep their keys, but without a
    // value from the page.
    const row = layout?.nodeIndex.indexOf(index) ?? -1;
    return {
      index,
      parentIndex: columns.parentIndex?.[index] ?? null,
      nodeType: columns.nodeType?.[index] ?? null,
      backendNodeId: columns.backendNodeId?.[index] ?? null,
      nodeName: decode(name),
      nodeValue: decode(columns.nodeValue?.[index]),
      attributes: attributesOf(columns.attributes?.[index] ?? [], decode),
      bounds: layout?.bounds[row],
      styles: Object.fromEntries(computedStyles.map((style, n) => [style, decode(layout?.styles[row]?.[n])])),
    };
  });
  const document = { url: decode(documentURL), title: decode(title), baseUrl: decode(baseURL) };
  return { document, ...counts(names, nodes), computedStyles, nodes };
}

/** Thousands of attributes can name the same huge entry of the table, so each entry is redacted once. */
function stringDecoder(strings: string[]): (index?: number) => string {
  const decoded = new Map<number, string>();
  // A missing index becomes -1, which lies outside the table, so absent texts share one cache
  // entry.
  return (index = -1) => {
    // The ?? matters: an empty string is a valid cached result and must not be computed again.
    const text = decoded.get(index) ?? boundedText(strings[index]);
    decoded.set(index, text);
    return text;
  };
}

/**
 * Names and values alternate in one flat list: [4, 9, 5, 2] means strings[4] = strings[9] and
 * strings[5] = strings[2].
 */
function attributesOf(pairs: number[], decode: (index?: number) => string): Record<string, string> {
  const attributes = new Map<string, string>();
  for (let at = 0; at < pairs.length; at += 2) attributes.set(decode(pairs[at]), decode(pairs[at + 1]));
  // Frameworks copy what is typed into the attribute.
  if (attributes.get('type')?.toLowerCase() === 'password' && attributes.get('value'))
    attributes.set('value', REDACTED);
  // The cut comes last, so a type="password" beyond the 32nd attribute still masks the value.
  return Object.fromEntries([...attributes].slice(0, MAX_ATTRIBUTES));
}

async function readAccessibilityTree({ send }: InspectedPage, cap: number) {
  await send('Accessibility.enable');
  const { nodes: available } = await send('Accessibility.getFullAXTree', {});
  // The browser delivers the whole tree and the cut is made here. Ignored nodes stay in the list
  // and count towards the cap.
  const nodes = available.slice(0, cap).map((node) => ({
    nodeId: node.nodeId,
    parentId: node.parentId,
    ignored: node.ignored,
    role: axValue(node.role),
    name: axValue(node.name),
    description: axValue(node.description),
    value: axValue(node.value),
    properties: (node.properties ?? [])
      .slice(0, MAX_PROPERTIES)
      .map(({ name, value }) => ({ name: boundedText(name, MAX_PROPERTY_NAME), value: axValue(value) })),
  }));
  return { ...counts(available, nodes), nodes };
}

/**
 * Only strings need bounding; numbers and booleans pass unchanged. A missing wrapper gives
 * undefined, which JSON leaves out.
 */
function axValue(wrapped?: Protocol.Accessibility.AXValue): unknown {
  return typeof wrapped?.value === 'string' ? boundedText(wrapped.value) : wrapped?.value;
}

/**
 * With 750 nodes available and a cap of 200 this gives 750, 200 and truncated true. The first
 * argument must be the list before the cut, or truncated could never be true.
 */
function counts(available: unknown[], returned: unknown[]) {
  return {
    availableNodes: available.length,
    returnedNodes: returned.length,
    truncated: available.length > returned.length,
  };
}
