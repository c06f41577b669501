import { baseline } from './01-baseline';
import { embedderMeta } from './02-embedder-meta';
import { forkLineage } from './11-fork-lineage';
import { proofReceipts } from './12-proof-receipts';
import { changeContracts } from './13-change-contracts';
import { failureLedger } from './14-failure-ledger';
import { projectDetails } from './15-project-details';
import { proofStatus } from './16-proof-status';
import { loops } from './17-loops';
import { loopActiveTime } from './18-loop-active-time';
import { agentIdentities } from './19-agent-identities';
import { agentRunSpend } from './20-agent-run-spend';
import { turnControl } from './21-turn-control';
import { forkTurn } from './22-fork-turn';
import { taskClosing } from './23-task-closing';
import { artifacts } from './24-artifacts';
import { messageArtifacts } from './25-message-artifacts';
import { artifactEdits } from './26-artifact-edits';
import { pullRequestContext } from './27-pull-request-context';
import { pullRequestReviews } from './28-pull-request-reviews';
import { pullRequestPatches } from './29-pull-request-patches';
import { automationTriggers } from './30-automation-triggers';
import { goalLifecycle } from './31-goal-lifecycle';
import { goalLoops } from './32-goal-loops';
import { toolUnlocks } from './33-tool-unlocks';
import { composerDrafts } from './34-composer-drafts';
import type { Migration } from './migration';

/** In order of application; a new step goes last. The versions 3 to 10 do not exist. */
export const MIGRATIONS: readonly Migration[] = [
  baseline,
  embedderMeta,
  forkLineage,
  proofReceipts,
  changeContracts,
  failureLedger,
  projectDetails,
  proofStatus,
  loops,
  loopActiveTime,
  agentIdentities,
  agentRunSpend,
  turnControl,
  forkTurn,
  taskClosing,
  artifacts,
  messageArtifacts,
  artifactEdits,
  pullRequestContext,
  pullRequestReviews,
  pullRequestPatches,
  automationTriggers,
  goalLifecycle,
  goalLoops,
  toolUnlocks,
  composerDrafts,
];
