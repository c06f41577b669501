/*
 * Offers `checkFrontend` as the tool `frontend_qa`. The arguments pass through unchanged, since
 * `checkFrontend` trims and limits them itself, and `forCallingTask` adds the owner whose tab is
 * opened and read.
 */
import { nativeTool } from '#services/base';
import { objectSchema } from '#services/tools';
import { forCallingTask } from '../browser-tools/tools';
import { checkFrontend, type FrontendQaArgs } from './check';

/**
 * Describes an argument that is a list of strings, for the two fields that take one.
 */
const textList = (description: string) => ({ type: 'array', items: { type: 'string' }, description });

export const frontendQaTool = nativeTool<FrontendQaArgs>(
  {
    name: 'frontend_qa',
    title: 'Frontend QA',
    description:
      'A conservative browser QA run against a user-provided dev-server URL. Opens the URL in the in-app browser, captures a screenshot, reads basic page health and optionally checks expected_text and CSS selectors. It does not auto-detect or start dev servers. Returns a JSON report with the screenshot path, page metadata, checks and notes.',
    inputSchema: objectSchema(
      {
        url: {
          type: 'string',
          description: 'The exact URL to inspect, usually a local development-server URL supplied by the user.',
        },
        expected_text: textList(
          'Visible text snippets that should appear in the document body. Missing ones fail the report.',
        ),
        selectors: textList('CSS selectors that should exist after load. Missing ones fail the report.'),
        case_sensitive: {
          type: 'boolean',
          description: 'Expected-text checks are case-sensitive when true. Default false.',
        },
        new_tab: { type: 'boolean', description: 'Open in a new tab when true. Default false.' },
      },
      ['url'],
    ),
    risks: ['network', 'read'],
    requiresApproval: false,
  },
  forCallingTask(async (args, owner, signal) => {
    // Only `failed` becomes an error. A report that needs review counts as done, so the doubt can
    // be read only in the JSON. Fields that are undefined, such as the screenshot path after a
    // failed capture, are left out by `JSON.stringify`.
    const report = await checkFrontend(args, owner, signal);
    return { result: JSON.stringify(report, null, 2), status: report.status === 'failed' ? 'error' : 'done' };
  }),
);
