/*
 * Offers the model a tool that asks the user for a permission scope ahead of a risky action. The
 * scope is translated into risks, and the question goes through the same approval service as other
 * calls, where a stored policy may answer it. When the user allows it, an allow is stored for each
 * of those risks, as far as the chosen answer reaches, and later calls are resolved against these.
 */
import { randomUUID } from 'node:crypto';
import type { ApprovalRequest, ToolRisk } from '#bridge';
import { nativeTool, type ToolCallContext, trimmedText } from '#services/base';
import { objectSchema } from '../native/schema';
import { permissionsService, persistAnswer, policyWorkspace } from './approvals';

/**
 * The risks that a grant of each scope covers. Policies are stored per risk, not per scope: a
 * grant of "shell" becomes an allow on "write" and another on "network".
 */
const SCOPE_RISKS = new Map<string, ToolRisk[]>([
  ['shell', ['write', 'network']],
  ['network', ['network']],
  ['write_workspace', ['write']],
  ['destructive_fs', ['destructive', 'write']],
  ['browser_destructive', ['destructive', 'network']],
  ['secret_access', ['secret', 'read']],
  ['read_workspace', ['read']],
  ['write_path', ['write']],
  ['read_path', ['read']],
]);
const SCOPES = [...SCOPE_RISKS.keys()];

export const requestPermissionsTool = nativeTool(
  {
    name: 'request_permissions',
    title: 'Request permission',
    description:
      'Ask the user to grant a permission scope before a risky action, for instance to escalate from read-only to a ' +
      'write or destructive capability. Returns "Approved (scope=...)" or "Denied (scope=...)". ' +
      `Scopes: ${SCOPES.join(', ')}.`,
    inputSchema: objectSchema(
      {
        scope: { type: 'string', enum: SCOPES, description: 'The permission scope being requested.' },
        reason: {
          type: 'string',
          description: 'Human-readable justification shown to the user in the approval dialog.',
        },
        path: { type: 'string', description: 'Optional path the permission applies to (for path-scoped requests).' },
      },
      ['scope', 'reason'],
    ),
    risks: ['secret'],
    requiresApproval: false,
    // The handler is the question. Gated, a deny on "secret" would keep the model from ever asking.
    selfApproves: true,
    transcriptHidden: true,
  },
  executeRequestPermissions,
);

async function executeRequestPermissions(
  { scope, reason, path }: { scope: string; reason: string; path?: string },
  context: ToolCallContext,
): Promise<string> {
  const risks = SCOPE_RISKS.get(scope);
  // The lookup doubles as the check of the scope, so an unknown name never reaches the user.
  if (!risks) throw new Error(`request_permissions: scope must be one of ${SCOPES.join(', ')}.`);
  if (!trimmedText(reason))
    throw new Error('request_permissions: "reason" is required and must be a non-empty string.');

  // The random call id keeps two requests for one scope from colliding among the open questions.
  // The tool id contains the scope, so a stored answer to "network" does not settle a request for
  // "shell".
  const request: ApprovalRequest = {
    callId: `request_permissions:${randomUUID()}`,
    toolId: `request_permissions:${scope}`,
    name: 'request_permissions',
    serverId: 'internal',
    providerKind: 'native',
    risks,
    args: { scope, reason, path },
    conversationId: context.conversationId,
    workspacePath: policyWorkspace(context),
  };
  const outcome = await permissionsService.requestApprovalDetailed(request, context.signal);
  if (outcome.decision === 'deny') return `Denied (scope=${scope})`;

  // The grant reaches as far as the user said. What a stored policy allowed grants nothing new.
  for (const subject of risks) {
    // An outcome without a scope was not an answer from the user, so it counts as "once", for
    // which nothing is stored.
    persistAnswer(request, outcome.scope ?? 'once', { subjectKind: 'risk', subject, decision: 'allow' });
  }
  return `Approved (scope=${scope})`;
}
