/*
 * Builds the read-only pull-request tools, which share one path. Each call loads the context anew,
 * which checks the binding and the head commit, then hands it to the tool's own read function. The
 * result is redacted before it is turned into JSON for the model.
 */
import type { Fields } from '#bridge';
import type { NativeTool } from '#services/base';
import { objectSchema } from '#services/tools';
import {
  type ContextRequest,
  loadPullRequestContext,
  PR_CONTEXT_LIMITS,
  type PullRequestContext,
  readChecks,
  readDiff,
  readFiles,
  readThreads,
  selectDiff,
} from './context';
import { BINDING_SCHEMA, githubTool, NUMBER, STRING } from './github-tool';
import { redactDeep } from './redact';

/**
 * The members are added to the binding's own, which each tool takes, and `read` may return a value
 * or a promise.
 */
interface ReadTool<Args> {
  name: string;
  title: string;
  description: string;
  members?: Record<string, Fields>;
  required?: string[];
  read(context: PullRequestContext, args: Args): unknown;
}

function readTool<Args>({ members, required = [], read, ...naming }: ReadTool<Args>): NativeTool {
  // expectedHeadSha stays optional here: without it, the context is checked against the commit at
  // which the pull request was bound.
  const inputSchema = objectSchema({ ...BINDING_SCHEMA, ...members }, ['fullName', 'number', ...required]);
  return githubTool<Args & Pick<ContextRequest, keyof typeof BINDING_SCHEMA>>(
    { ...naming, inputSchema, risks: ['read', 'network'], requiresApproval: false, parallelizable: true },
    async (args, { conversationId, signal }) => {
      if (!conversationId) throw new Error('PR tools require an active conversation');
      // The conversation id stands after the spread, so arguments from the model cannot replace
      // it. Redaction wraps the whole result, so a new tool gets it without doing anything.
      return redactDeep(await read(await loadPullRequestContext({ ...args, conversationId, signal }), args));
    },
  );
}

export const summaryTool = readTool({
  name: 'pr_summary',
  title: 'Read PR summary',
  description: 'Read bounded metadata for a pull request bound to the active conversation.',
  // Needs no further request, as the context already holds all three.
  read: ({ repository, pullRequest, binding }) => ({ repository, pullRequest, binding }),
});

export const detailTools = [
  readTool<{ page?: number; pageSize?: number }>({
    name: 'pr_files',
    title: 'List PR files',
    description: 'List one bounded page of files changed by a bound pull request.',
    members: {
      page: { ...NUMBER, description: 'Page number, starting at 1.' },
      pageSize: { ...NUMBER, description: 'Page size from 1 to 100.' },
    },
    read: (context, { page, pageSize }) => readFiles(context, page, pageSize),
  }),
  readTool<{ path: string }>({
    name: 'pr_diff_hunks',
    title: 'Read PR diff hunks',
    description: 'Read the bounded GitHub patch fragment for one path in a bound pull request.',
    members: { path: { ...STRING, description: 'Exact changed-file path.' } },
    required: ['path'],
    // A path that is not among the first 100 files gives an empty patch with `found` false, not an
    // error.
    read: (context, { path }) => readDiff(context, path),
  }),
  readTool({
    name: 'pr_checks',
    title: 'Read PR checks',
    description: 'Read the bounded status and check-run rollup for a bound pull request.',
    read: readChecks,
  }),
  readTool({
    name: 'pr_comments',
    title: 'Read PR review comments',
    description: 'Read bounded review threads and comments for a bound pull request.',
    read: readThreads,
  }),
  readTool<{ path?: string }>({
    name: 'pr_patch_inspect',
    title: 'Inspect PR patch',
    description: 'Inspect bounded changed-file metadata and one optional path patch without applying it.',
    members: { path: { ...STRING, description: 'Optional exact changed-file path.' } },
    async read(context, { path }) {
      // One listing serves both the metadata and the selected patch, so the two agree.
      const { files, nextPage } = await readFiles(context, 1, PR_CONTEXT_LIMITS.files);
      // A full page does not prove that more files follow, so one more is asked for. After 100
      // files this reads page 101 at size 1, which is the 101st file; a pull request with exactly
      // 100 is thus not reported as truncated.
      const truncated = nextPage !== null && (await readFiles(context, files.length + 1, 1)).files.length > 0;
      return {
        headSha: context.pullRequest.head.sha,
        files,
        selectedDiff: path ? selectDiff(files, path) : null,
        truncated,
      };
    },
  }),
];
