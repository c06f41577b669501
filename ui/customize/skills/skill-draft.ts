// The fields of the two skill forms, and what is made of them.

import type { SkillInput } from '#bridge';

/**
 * The order here is also the order of the messages from `validateDraft`.
 */
const REQUIRED_FIELDS = ['name', 'description', 'content'] as const;
type RequiredField = (typeof REQUIRED_FIELDS)[number];

export const INITIAL = {
  name: '',
  description: '',
  content: 'When this skill is active, …\n',
  autoInvoke: true,
  allowedToolsText: '',
  model: '',
  directoryMode: false,
  scaffoldReference: false,
};

export type SkillDraft = typeof INITIAL;

/** A message for each of the given fields that is blank. */
export function validateDraft(fields: Partial<Record<RequiredField, string>>): string[] {
  // A field that was not passed is undefined, which is not equal to '', so only given fields are
  // judged. `{ name: ' ', description: 'd' }` yields just "name is required".
  return REQUIRED_FIELDS.filter((field) => fields[field]?.trim() === '').map((field) => `${field} is required`);
}

/**
 * Commas and line breaks both separate, and blank pieces fall out: "x, y\n\n" gives x and y.
 * Repeated names are kept.
 */
function parseAllowedTools(text: string): string[] {
  return text
    .split(/[\n,]/)
    .map((tool) => tool.trim())
    .filter(Boolean);
}

export function withAllowedTool(text: string, tool: string): string {
  const tools = parseAllowedTools(text);
  return tools.includes(tool) ? text : [...tools, tool].join('\n');
}

/** Only for the eye. The back end writes the file in its own way. */
export function generatePreview({ name, description, content, autoInvoke, allowedToolsText, model }: SkillDraft) {
  const tools = parseAllowedTools(allowedToolsText);
  // Optional lines that do not apply become falsy and are filtered out below. `JSON.stringify`
  // keeps a description with line breaks on one line.
  const frontMatter = [
    `name: ${name || 'untitled-skill'}`,
    description && `description: ${JSON.stringify(description)}`,
    tools.length > 0 && 'allowedTools:',
    ...tools.map((tool) => `  - ${tool}`),
    model && `model: ${model}`,
    !autoInvoke && 'autoInvoke: false',
  ];
  // The blank line before the content is added after the filter, which would otherwise drop it.
  return ['---', ...frontMatter.filter(Boolean), '---', '', content].join('\n');
}

export function skillInputOf(draft: SkillDraft): SkillInput {
  const allowedTools = parseAllowedTools(draft.allowedToolsText);
  const model = draft.model.trim();
  // Without tools or a model, the key is left out entirely and not sent as an empty value.
  return {
    name: draft.name.trim(),
    description: draft.description.trim(),
    content: draft.content.trim(),
    autoInvoke: draft.autoInvoke,
    ...(allowedTools.length > 0 && { allowedTools }),
    ...(model && { model }),
    directoryMode: draft.directoryMode,
    scaffoldReference: draft.directoryMode && draft.scaffoldReference,
  };
}
