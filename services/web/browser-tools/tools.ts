/*
 * Describes the browser tools to the model and ties each to the function that carries it out. A
 * call enters the handler made by forCallingTask, which derives the tab owner from the
 * conversation, and goes on to an executor that answers text. Click and type, which act on a page,
 * require approval, and the other tools do not. The kinds and the highest limit come from the
 * constants that the executors check against, but answers such as "not-found" and the 15 seconds
 * of browser_open are written out in the descriptions and must be changed along with the code.
 */
import type { TabOwner } from '#bridge';
import { type NativeTool, nativeTool, type ToolAnswer, type ToolCallContext } from '#services/base';
import { objectSchema } from '#services/tools';
import {
  executeBrowserClick,
  executeBrowserEvaluateReadonly,
  executeBrowserFind,
  executeBrowserGetCurrentTab,
  executeBrowserScreenshot,
  executeBrowserType,
  MAX_LIMIT,
} from './executors';
import { executeBrowserOpen } from './open';
import { READ_KINDS } from './page-scripts';

/**
 * Shared by the schemas of the tools that can work on a tab other than the active one: click,
 * type, find and screenshot. The default it promises is kept by resolveTabArg, which takes the
 * active tab when no id is given and finds nothing for an id of another task.
 */
export const TAB_ID = { type: 'string', description: 'The id of one of this task’s tabs. Default: the active tab.' };

/** Makes a handler that sees the tabs of the calling task, and no others. */
export function forCallingTask<Args>(
  execute: (args: Args, owner: TabOwner, signal?: AbortSignal) => ToolAnswer | Promise<ToolAnswer>,
) {
  // A call without a conversation gets null as its owner, which is an owner like any other and not
  // a way to see all tabs. The signal is handed to each executor, but only executeBrowserOpen
  // takes it; the others declare no third parameter and are bounded by their own time limits.
  return (args: Args, { conversationId, signal }: ToolCallContext) => execute(args, conversationId ?? null, signal);
}

/**
 * The schemas tell the model what to send, and the executors check again: a blank selector, for
 * example, is answered with an error text. For browser_evaluate_readonly the schema can require
 * only the kind, because the need for selector and attr depends on it: attr needs both, meta needs
 * attr alone, and title needs neither. That rule lives in the executor, so a new kind has to be
 * considered there and in the descriptions too. browser_get_current_tab has a small wrapper
 * because its executor takes the owner first and no arguments.
 */
export const browserTools: NativeTool[] = [
  nativeTool(
    {
      name: 'browser_open',
      title: 'Browser: Open URL',
      description:
        'Open a URL in the in-app browser. Reuses the active tab unless new_tab is true. Waits for the navigation to settle, for at most 15 seconds, and returns the resolved address, the tab id and the page title.',
      inputSchema: objectSchema(
        {
          url: { type: 'string', description: 'An http or https address. A bare host name is made https.' },
          new_tab: { type: 'boolean', description: 'Open a new tab. Default false: reuse the active tab.' },
        },
        ['url'],
      ),
      risks: ['network'],
      requiresApproval: false,
    },
    forCallingTask(executeBrowserOpen),
  ),
  nativeTool(
    {
      name: 'browser_click',
      title: 'Browser: Click',
      description:
        'Click the first element that matches a CSS selector, in the active tab or in tab_id. Returns "clicked", or "not-found" when nothing matched.',
      inputSchema: objectSchema({ selector: { type: 'string', description: 'A CSS selector.' }, tab_id: TAB_ID }, [
        'selector',
      ]),
      risks: ['destructive', 'write', 'network'],
      requiresApproval: true,
    },
    forCallingTask(executeBrowserClick),
  ),
  nativeTool(
    {
      name: 'browser_type',
      title: 'Browser: Type',
      description:
        'Focus an element, set its value (the text of an editable element) and dispatch input and change events. Returns "typed", "not-found" or "not-editable".',
      inputSchema: objectSchema(
        {
          selector: { type: 'string', description: 'The CSS selector of an input or editable element.' },
          text: { type: 'string', description: 'The value to set. It replaces the whole content.' },
          tab_id: TAB_ID,
        },
        ['selector', 'text'],
      ),
      risks: ['destructive', 'write', 'network'],
      requiresApproval: true,
    },
    forCallingTask(executeBrowserType),
  ),
  nativeTool(
    {
      name: 'browser_find',
      title: 'Browser: Find text',
      description: 'Search the page with the browser’s own find-in-page. Returns "Found N match(es)" or "No matches".',
      inputSchema: objectSchema(
        {
          text: { type: 'string', description: 'The text to find.' },
          tab_id: TAB_ID,
          case_sensitive: { type: 'boolean', description: 'Match the letter case. Default false.' },
        },
        ['text'],
      ),
      risks: ['read'],
      requiresApproval: false,
    },
    forCallingTask(executeBrowserFind),
  ),
  nativeTool(
    {
      name: 'browser_screenshot',
      title: 'Browser: Screenshot',
      description:
        'Capture a PNG of the visible viewport into the browser-screenshots folder of the user-data artifacts, and return its absolute path. Full-page capture is not supported.',
      inputSchema: objectSchema({
        tab_id: TAB_ID,
        full_page: { type: 'boolean', description: 'Reserved: only false, the default, is supported.' },
      }),
      risks: ['read'],
      requiresApproval: false,
    },
    forCallingTask(executeBrowserScreenshot),
  ),
  nativeTool(
    {
      name: 'browser_get_current_tab',
      title: 'Browser: Get current tab',
      description:
        'Describe the active tab as a JSON object {id, title, url, loading, canGoBack, canGoForward}, or return "No active tab".',
      inputSchema: objectSchema({}),
      risks: ['read'],
      requiresApproval: false,
    },
    forCallingTask((_, owner) => executeBrowserGetCurrentTab(owner)),
  ),
  nativeTool(
    {
      name: 'browser_evaluate_readonly',
      title: 'Browser: Read DOM',
      description:
        'Read the state of the active tab’s page as JSON, through one structured kind. It accepts no arbitrary script.',
      inputSchema: objectSchema(
        {
          kind: { type: 'string', enum: [...READ_KINDS], description: 'What to read.' },
          selector: {
            type: 'string',
            description:
              'A CSS selector. Required for text, html, attr, value, count and exists; for links the default is "a".',
          },
          attr: {
            type: 'string',
            description: 'Required for attr (the HTML attribute) and meta (the meta tag’s name).',
          },
          limit: { type: 'number', description: `How many elements to read. Default 1, at most ${MAX_LIMIT}.` },
        },
        ['kind'],
      ),
      risks: ['read'],
      requiresApproval: false,
    },
    forCallingTask(executeBrowserEvaluateReadonly),
  ),
];
