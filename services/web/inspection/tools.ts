// The tools of Browser Developer Mode. Each works on the calling task's tabs alone, and answers JSON.

import type { ToolDescriptor } from '#bridge';
import { type NativeTool, nativeTool } from '#services/base';
import { objectSchema } from '#services/tools';
import { forCallingTask, TAB_ID } from '../browser-tools/tools';
import { observeConsole, observeNetwork, readNetworkBody } from '../observer/observer';
import { CONSOLE_LEVELS, CONSOLE_SOURCES } from '../observer/recording';
import type { Caller } from '../sessions/commands';
import { captureAnnotatedScreenshot } from './evidence';
import { inspectPerformance, inspectRuntime, RUNTIME_PROBES } from './probes';
import { COMPUTED_STYLE_ALLOWLIST, captureDomSnapshot } from './snapshot';
import { captureTraceWindow } from './trace';

/**
 * These three helpers build the JSON Schema of a single property. The description is what the
 * model reads to choose a value, so defaults and units belong in it.
 */
const text = (description: string) => ({ type: 'string', description });
/**
 * Sets no minimum or maximum. A range named in the description is prose, and the operation has to
 * enforce it, as captureDomSnapshot does with clampInteger for max_nodes.
 */
const number = (description: string) => ({ type: 'number', description });
/**
 * Takes the string type from text() and adds the permitted values. The spread copies a readonly
 * list into an array of the schema's own, so the constant that was passed in is not shared.
 */
const choice = (values: readonly string[], description: string) => ({ ...text(description), enum: [...values] });

/**
 * Spread into the schemas of the console and the network tool, so both page and clear in the same
 * way. Each adds its own filters after the spread, where a key of the same name would replace the
 * one from here. Nothing is required, so a call without arguments fits the schema.
 */
const LISTING = {
  tab_id: TAB_ID,
  action: choice(['list', 'clear'], 'Default: list.'),
  after_cursor: text('List only what came after this cursor.'),
  limit: number('How many entries to list. Default 100, at most 200.'),
  navigation_id: number('Only entries of exactly this navigation of the top frame.'),
};

/**
 * Only label, x and y are required, so a note can give a position without a size. The limit of 50
 * notes is not part of this schema; it stands in the description of the annotations array.
 */
const ANNOTATION = objectSchema(
  {
    label: text('What is to be seen there.'),
    x: number('Pixels from the left of the viewport.'),
    y: number('Pixels from the top of the viewport.'),
    width: number('In pixels.'),
    height: number('In pixels.'),
    color: text('Such as "#ffb020".'),
  },
  ['label', 'x', 'y'],
);

/**
 * A tool must state these four fields. Any other descriptor field is optional and, when given,
 * replaces the default set in developerTool.
 */
type Facts = Pick<ToolDescriptor, 'name' | 'title' | 'description' | 'inputSchema'> & Partial<ToolDescriptor>;

/**
 * Joins a descriptor to its operation. forCallingTask supplies the owner and the abort signal,
 * which reach the operation as its Caller, and the resulting object is turned into JSON text, so
 * fields that are undefined disappear from the answer. The facts are spread after the defaults and
 * win over them whole: the risks of browser_network_body replace ['read'] and are not merged with
 * it, which is why they repeat 'read'. Args is inferred from the operation, and the compiler does
 * not compare it with inputSchema, so a renamed argument must be changed in both places.
 */
function developerTool<Args>(facts: Facts, operation: (args: Args, caller: Caller) => Promise<object>): NativeTool {
  return nativeTool(
    { risks: ['read'], requiresApproval: false, lazy: true, mutates: false, ...facts },
    forCallingTask(async (args: Args, owner, signal) => JSON.stringify(await operation(args, { owner, signal }))),
  );
}

/**
 * Enums built from imported constants follow those constants, but numbers in descriptions do not:
 * "Default 200, at most 500" repeats DEFAULT_NODES and MAX_NODES of the snapshot, and the trace
 * limits repeat those of captureTraceWindow. Change them together. Tools that leave out
 * parallelizable do so individually; traces, for one, queue behind each other because the browser
 * runs one at a time. Only the response body tool overrides requiresApproval, as it returns
 * content where the network listing gives metadata.
 */
export const browserDeveloperTools: NativeTool[] = [
  developerTool(
    {
      name: 'browser_console_observe',
      title: 'Browser Developer: Console',
      description:
        'List or clear the tab’s console, exception and browser-log observations, with cursors and filters. Browser Developer Mode must be enabled.',
      inputSchema: objectSchema({
        ...LISTING,
        level: choice(CONSOLE_LEVELS, 'Only entries of this level.'),
        source: choice(CONSOLE_SOURCES, 'Only console calls, uncaught exceptions or the browser’s own log.'),
        text: text('A part of the text, in any letter case.'),
      }),
      parallelizable: true,
    },
    observeConsole,
  ),
  developerTool(
    {
      name: 'browser_dom_snapshot',
      title: 'Browser Developer: DOM snapshot',
      description: 'Take a bounded, structured DOM or accessibility snapshot. It accepts no page-authored code.',
      inputSchema: objectSchema({
        tab_id: TAB_ID,
        kind: choice(['dom', 'accessibility'], 'Default: dom.'),
        max_nodes: number('Default 200, at most 500.'),
        computed_styles: {
          type: 'array',
          items: { type: 'string', enum: COMPUTED_STYLE_ALLOWLIST },
          description: 'The styles to read for each node (DOM only).',
        },
      }),
      parallelizable: true,
    },
    captureDomSnapshot,
  ),
  developerTool(
    {
      name: 'browser_runtime_inspect',
      title: 'Browser Developer: Runtime inspection',
      description: 'Run one fixed probe that is checked for side effects. It accepts no arbitrary expression.',
      inputSchema: objectSchema({ tab_id: TAB_ID, kind: choice(Object.keys(RUNTIME_PROBES), 'The probe.') }, ['kind']),
      parallelizable: true,
    },
    inspectRuntime,
  ),
  developerTool(
    {
      name: 'browser_performance_inspect',
      title: 'Browser Developer: Performance',
      description:
        'Read a fixed set of performance metrics, and the layout of viewport and content. Evidence mixed across a navigation is refused.',
      inputSchema: objectSchema({ tab_id: TAB_ID }),
      parallelizable: true,
    },
    inspectPerformance,
  ),
  developerTool(
    {
      name: 'browser_trace_window',
      title: 'Browser Developer: Trace window',
      description:
        'Record a passive trace with fixed timeline and loading categories: at most 10 seconds and 1,000 metadata-only events.',
      inputSchema: objectSchema({
        tab_id: TAB_ID,
        duration_ms: number('From 100 to 10000. Default 1000.'),
        max_events: number('From 1 to 1000. Default 300.'),
      }),
    },
    captureTraceWindow,
  ),
  developerTool(
    {
      name: 'browser_screenshot_annotate',
      title: 'Browser Developer: Screenshot evidence',
      description:
        'Keep a PNG of the visible part of the tab as evidence, with stable annotation references. The page is not changed.',
      inputSchema: objectSchema({
        tab_id: TAB_ID,
        annotations: { type: 'array', items: ANNOTATION, description: 'Notes on places in the image, at most 50.' },
      }),
    },
    captureAnnotatedScreenshot,
  ),
  developerTool(
    {
      name: 'browser_network_observe',
      title: 'Browser Developer: Network',
      description:
        'List or clear redacted request and response metadata, with cursors and filters. Bodies are never included. Recording begins with the first console or network read.',
      inputSchema: objectSchema({
        ...LISTING,
        url: text('A part of the redacted URL, in any letter case.'),
        method: text('Only requests of this HTTP method.'),
        status_min: number('The lowest status to list.'),
        status_max: number('The highest status to list.'),
        mime_type: text('A part of the MIME type, in any letter case.'),
      }),
      risks: ['read', 'network'],
      parallelizable: true,
    },
    observeNetwork,
  ),
  developerTool(
    {
      name: 'browser_network_body',
      title: 'Browser Developer: Response body',
      description:
        'Read one response body of a text-safe MIME type by its request id, at most 64 KiB. It needs approval, and content that looks like a credential is redacted.',
      inputSchema: objectSchema(
        {
          request_id: text('A requestId from browser_network_observe.'),
          tab_id: TAB_ID,
          max_bytes: number('The most UTF-8 bytes to return. Default 16384, at most 65536.'),
        },
        ['request_id'],
      ),
      risks: ['read', 'network', 'secret'],
      requiresApproval: true,
    },
    readNetworkBody,
  ),
];
