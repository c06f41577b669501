/*
 * Builds the system prompt as one string of blocks separated by blank lines. The identity and
 * contract, or an override in their place, open it; role, project instructions, memory,
 * notifications, chapters, skills and documents follow in that order. A block that is undefined or
 * empty drops out, so callers pass only what they have. The text depends on the input and on the
 * model lookup, and nothing is kept between calls.
 */
import { resolveModel, resolveProviderDescriptor } from '#services/providers';
import { type ContractRole, ROLE_FRAGMENTS, renderContract, THINK_BULLET } from './contract';

export interface ActiveSkill {
  name: string;
  content: string;
  allowedTools?: string[];
  description?: string;
}

interface SystemPromptInput {
  modelId?: string;
  /** Replaces the identity and the contract; every other block is still added. */
  systemPromptOverride?: string;
  contractRole?: ContractRole;
  agentsMd?: string;
  memoryBlock?: string;
  memoryIndexBlock?: string;
  taskNotificationsBlock?: string;
  chaptersBlock?: string;
  documentsBlock?: string;
  skills?: ActiveSkill[];
  /** Lists the skills by description, for the model to open when it needs them. */
  lazySkillBodies?: boolean;
  supportsNativeTools?: boolean;
}

export function buildSystemPrompt(input: SystemPromptInput): string {
  const { contractRole, skills = [] } = input;
  // Trimmed before the check, so that a value of mere whitespace is filtered out and leaves no
  // empty pair of tags.
  const agentsMd = input.agentsMd?.trim();
  const prompt = [
    input.systemPromptOverride?.trim() || `${identityHead(input.modelId)}\n\n${renderContract()}`,
    contractRole && `<role mode="${contractRole}">\n${ROLE_FRAGMENTS[contractRole]}\n</role>`,
    agentsMd && `<agents_md>\n${agentsMd}\n</agents_md>`,
    input.memoryBlock,
    input.memoryIndexBlock?.trim(),
    input.taskNotificationsBlock?.trim(),
    input.chaptersBlock?.trim(),
    ...skills.map(input.lazySkillBodies ? lazySkillBlock : skillBlock),
    // Last, because it changes with every message: providers cache what comes before.
    input.documentsBlock,
  ]
    .filter(Boolean)
    .join('\n\n');
  // The search text must match the bullet's whole line, dash and newline included, or the bullet
  // stays. The second replacement closes gaps in the entire prompt, so blank runs inside skills or
  // project instructions shrink too.
  return input.supportsNativeTools ? prompt.replace(`- ${THINK_BULLET}\n`, '').replace(/\n{3,}/g, '\n\n') : prompt;
}

function identityHead(modelId?: string): string {
  return [
    `You are ${modelId ? `${describeModel(modelId)}, ` : ''}running inside the Oskavel multi-agent coding harness.`,
    'When asked which model you are, answer honestly with your underlying model name and provider: Oskavel is the interface, not the model.',
    "You ship working code: read the user's intent, plan briefly, edit precisely, run or verify what you change, and stop when the change is real.",
    'Prefer concrete diffs and exact file paths over discussion. When a tool exists, use it.',
  ].join(' ');
}

function describeModel(modelId: string): string {
  const { name, provider } = resolveModel(modelId);
  return `${name} (served by ${resolveProviderDescriptor(provider)?.label ?? provider})`;
}

function skillBlock(skill: ActiveSkill): string {
  return `<skill ${skillAttributes(skill)}>\n${skill.content}\n</skill>`;
}

/**
 * Keeps the body out of the prompt. Without a description the first line of the trimmed content
 * stands in: "\n# Plan\nStep one" is listed as "# Plan".
 */
function lazySkillBlock(skill: ActiveSkill): string {
  return [
    `<skill ${skillAttributes(skill)} status="available">`,
    skill.description?.trim() || skill.content.trim().split('\n', 1)[0]?.trim() || '(no description)',
    `Call skill_open("${skill.name}") to load the full instructions before using this skill.`,
    '</skill>',
  ].join('\n');
}

/**
 * An empty tool list counts as none; ['read', 'edit'] gives allowed-tools="read,edit".
 */
function skillAttributes({ name, allowedTools }: ActiveSkill): string {
  return allowedTools?.length ? `name="${name}" allowed-tools="${allowedTools.join(',')}"` : `name="${name}"`;
}
