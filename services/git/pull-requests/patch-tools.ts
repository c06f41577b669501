/*
 * Declares the four tools through which a model handles a patch for a bound pull request. A
 * proposal starts with the propose call, whose id the other three take, and it can be edited until
 * it is accepted or rejected. Accepting is the one step that writes to the workspace, so it alone
 * asks for approval.
 */
import { objectSchema } from '#services/tools';
import { githubTool, NUMBER, STRING } from './github-tool';
import { acceptPrPatch, editPrPatch, proposePrPatch, rejectPrPatch } from './proposals';

/**
 * Neither schema that spreads this requires the rationale. An edit that leaves it out stores null
 * over the earlier one.
 */
const PATCH = { patch: STRING, rationale: STRING };
/**
 * Accepting and rejecting take no patch text: what is applied is the stored proposal, as last
 * edited.
 */
const BY_ID = objectSchema({ proposalId: STRING }, ['proposalId']);

export const patchTools = [
  githubTool(
    {
      name: 'pr_patch_propose',
      title: 'Propose PR patch',
      description: 'Create an editable patch proposal pinned to the bound PR head without applying it.',
      inputSchema: objectSchema({ fullName: STRING, prNumber: NUMBER, headSha: STRING, ...PATCH }, [
        'fullName',
        'prNumber',
        'headSha',
        'patch',
      ]),
      risks: ['write'],
      requiresApproval: false,
    },
    proposePrPatch,
  ),
  githubTool(
    {
      name: 'pr_patch_edit',
      title: 'Edit PR patch proposal',
      description: 'Replace the patch text of a still-pending proposal without touching the workspace.',
      inputSchema: objectSchema({ proposalId: STRING, ...PATCH }, ['proposalId', 'patch']),
      risks: ['write'],
      requiresApproval: false,
    },
    editPrPatch,
  ),
  githubTool(
    {
      name: 'pr_patch_accept',
      title: 'Accept and apply PR patch',
      description: 'Explicitly accept one proposal and apply it through the workspace patch authority.',
      inputSchema: BY_ID,
      risks: ['write'],
      requiresApproval: true,
    },
    acceptPrPatch,
  ),
  githubTool(
    {
      name: 'pr_patch_reject',
      title: 'Reject PR patch proposal',
      description: 'Reject one pending patch proposal without changing workspace files.',
      inputSchema: BY_ID,
      risks: ['write'],
      requiresApproval: false,
    },
    rejectPrPatch,
  ),
];
