/*
 * Creates a conversation derived from another one and carries the source's denials over. Both
 * forking and spawning build their new task on it.
 */
import type { Conversation, ConversationCreateOptions } from '#bridge';
import { createConversation, updateConversationTitle } from '#services/conversations';
import { transaction } from '#services/db';
import { listPolicies, upsertPolicy } from '#services/tools';
import type { AgentWorktree } from '../worktrees/manager';

interface ChildTask extends ConversationCreateOptions {
  title: string;
  model: string;
  worktree?: AgentWorktree;
}

/** A task in the project of its source. What the user denied the source is denied to it too. Answers its id. */
export function createChildTask(source: Conversation, { title, model, worktree, ...options }: ChildTask): string {
  // One transaction, so no task can remain without its title or its inherited denials.
  return transaction(() => {
    const kind = worktree ? 'worktree' : 'local';
    // Spread last below, so these values win over the same fields in `options`.
    const place = { kind, worktreePath: worktree?.path, projectId: source.projectId } as const;
    const { id } = createConversation(model, { ...options, ...place });
    updateConversationTitle(id, title);
    for (const policy of listPolicies()) {
      const isSources = policy.scope === 'conversation' && policy.conversationId === source.id;
      // Only denials are copied. An 'allow' given to the source does not pass to the child, which
      // has to get its own.
      if (isSources && policy.decision === 'deny') upsertPolicy({ ...policy, conversationId: id });
    }
    return id;
  });
}
