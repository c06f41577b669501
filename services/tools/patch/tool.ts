/*
 * Offers the patch engine as a tool with one string argument. The handler passes that string on
 * with the workspace folder, or with the working directory of the process when the call names
 * none. A refused patch comes back as an ordinary answer that begins with "Error:", not as a
 * thrown error.
 */
import { nativeTool } from '#services/base';
import { objectSchema } from '../native/schema';
import { executeApplyPatch } from './apply';

/**
 * This restates rules that parsePatch and applyHunks carry out, so a change there needs a change
 * here.
 */
const DESCRIPTION = `Apply a structured patch envelope to the workspace, with add, update and delete file directives. The payload starts with "*** Begin Patch" and ends with "*** End Patch".

The body lines of an add block start with "+". An update block holds hunks: an optional "@@" line with context (a piece of a line above the change, such as the name of its function), then lines that start with "+", "-" or " ". A hunk of "+" lines alone is appended to the file. A delete block has no body.

All paths must resolve inside the workspace root. The patch applies whole or not at all. The answer is a per-file summary, or an error that explains why the patch was rejected.`;

/**
 * The space before the unchanged line is part of the syntax, so this text must not be trimmed or
 * indented.
 */
const GRAMMAR = `The full envelope, with header and footer:
*** Begin Patch
*** Add File: <path>
+<line>
*** Update File: <path>
@@ <optional context>
 <unchanged line>
-<removed line>
+<added line>
*** Delete File: <path>
*** End Patch`;

export const applyPatchTool = nativeTool<{ patch: string }>(
  {
    name: 'apply_patch',
    title: 'Apply patch',
    description: DESCRIPTION,
    inputSchema: objectSchema({ patch: { type: 'string', description: GRAMMAR } }, ['patch']),
    risks: ['write', 'destructive'],
    requiresApproval: true,
  },
  (args, { workspacePath }) => executeApplyPatch(args, workspacePath || process.cwd()).result,
);
