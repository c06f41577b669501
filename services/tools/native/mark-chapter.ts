import { cutText, nativeTool, trimmedText } from '#services/base';
import { markChapter } from '#services/conversations';
import { objectSchema } from './schema';

const TITLE_MAX_CHARS = 80;
const SUMMARY_MAX_CHARS = 280;

export const markChapterTool = nativeTool<{ title: string; summary?: string }>(
  {
    name: 'mark_chapter',
    title: 'Mark a session chapter',
    description:
      'Mark the start of a new chapter when the work shifts to a clearly different phase: from exploration to implementation, from a landed fix to verification, or to an unrelated new request. The user sees a divider in the transcript and a floating table of contents. Use it sparingly: a chapter covers a coherent stretch of work.',
    inputSchema: objectSchema(
      {
        title: { type: 'string', description: 'A short noun phrase, under 40 characters.' },
        summary: { type: 'string', description: 'A one-line summary, shown on hover in the chapter list.' },
      },
      ['title'],
    ),
    risks: [],
    requiresApproval: false,
    transcriptHidden: true,
  },
  (args, { conversationId = '', callId = '', correlationId }) => {
    const title = cutText(trimmedText(args.title), TITLE_MAX_CHARS);
    if (!title) throw new Error('mark_chapter requires a non-empty `title`.');
    const summary = cutText(trimmedText(args.summary), SUMMARY_MAX_CHARS) || null;
    markChapter({ conversationId, title, summary, anchorMessageId: callId }, { actorKind: 'model', correlationId });
    return `Chapter marked: "${title}"`;
  },
);
