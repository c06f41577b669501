/*
 * Lets the model fetch the body of a loaded skill by name or id, as JSON. A missing name, an
 * unknown skill and an empty body come back as answers with an error status instead of being
 * thrown.
 */
import { nativeTool, type ToolAnswer, trimmedText } from '#services/base';
import { objectSchema } from '#services/tools';
import { listSkills } from './loader';

export const skillOpenTool = nativeTool<{ name: string }>(
  {
    name: 'skill_open',
    title: 'Open skill instructions',
    description:
      'Load the full instructions for an active skill that was listed as a stub in the system prompt (status="available"). Pass the skill name shown on the stub. Returns the skill body so you can follow it.',
    inputSchema: objectSchema(
      { name: { type: 'string', description: 'The skill name from a <skill name="…" status="available"> stub.' } },
      ['name'],
    ),
    risks: ['read'],
    requiresApproval: false,
    parallelizable: true,
  },
  ({ name }) => openSkill(trimmedText(name)),
);

function openSkill(name: string): ToolAnswer {
  if (!name) return failure('skill_open requires a "name".');
  // The list has the user's skills first among equal names, so theirs wins over a plugin's. Name
  // and id are tested in one pass: an earlier skill with a matching id goes before a later one
  // with a matching name.
  const skill = listSkills().find((skill) => skill.name === name || skill.id === name);
  if (!skill) return failure(`No active skill named "${name}".`);
  if (!skill.content) return failure(`Skill "${name}" has no loadable body.`);
  return JSON.stringify({ name: skill.name, content: skill.content });
}

const failure = (error: string): ToolAnswer => ({ result: JSON.stringify({ error }), status: 'error' });
