/*
 * Finds the stored policy that decides a call, or none, in which case the caller has to ask the
 * user. Policies about the call's tool or one of its risks, and whose scope reaches it, are
 * ranked, and then searched for a deny before an allow.
 */
import type { Decision, PermissionPolicy, ToolRisk } from '#bridge';
import { canonicalWorkspacePath, listPolicies } from './policies';

interface PolicyContext {
  toolId: string;
  risks: readonly ToolRisk[];
  conversationId?: string;
  workspacePath?: string;
}

interface PolicyMatch {
  decision: Decision;
  policyId: string;
}

/**
 * Steps of two leave room for the one that rank adds for a risk: a task's risk policy gets 1 and
 * still comes before a folder's tool policy with 2.
 */
const SCOPE_RANKS = { conversation: 0, workspace: 2, global: 4 };

/** Any deny beats every allow. Among the policies that agree, the narrowest is reported, then the oldest. */
export function resolveDecision(call: PolicyContext): PolicyMatch | undefined {
  // The list is oldest first and the sort is stable, so equal ranks stay in order of age.
  const matching = listPolicies()
    .filter((policy) => isAbout(policy, call) && reaches(policy, call))
    .sort((a, b) => rank(a) - rank(b));
  const deciding =
    matching.find(({ decision }) => decision === 'deny') ??
    matching.find(({ subjectKind }) => subjectKind === 'tool' || coverEveryRisk(matching, call.risks));
  return deciding && { decision: deciding.decision, policyId: deciding.id };
}

function isAbout({ subjectKind, subject }: PermissionPolicy, { toolId, risks }: PolicyContext): boolean {
  return subjectKind === 'tool' ? subject === toolId : risks.some((risk) => risk === subject);
}

function reaches(policy: PermissionPolicy, call: PolicyContext): boolean {
  if (policy.scope === 'global') return true;
  if (policy.scope === 'conversation') return !!call.conversationId && policy.conversationId === call.conversationId;
  const workspace = canonicalWorkspacePath(call.workspacePath);
  // Without the first test, a call and a policy that both lack a usable path would count as equal.
  return workspace !== undefined && canonicalWorkspacePath(policy.workspacePath) === workspace;
}

function rank({ scope, subjectKind }: PermissionPolicy): number {
  return SCOPE_RANKS[scope] + (subjectKind === 'tool' ? 0 : 1);
}

/** An allow on "network", given for a web search, must not open a tool that also writes. Reading comes free. */
function coverEveryRisk(allows: PermissionPolicy[], risks: readonly ToolRisk[]): boolean {
  // Reached only when no deny matched, so what is left here are allows. They count together, even
  // from different scopes.
  const allowed = allows.filter(({ subjectKind }) => subjectKind === 'risk').map(({ subject }) => subject);
  return risks.every((risk) => risk === 'read' || allowed.includes(risk));
}
