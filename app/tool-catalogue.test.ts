import { expect, test } from 'vitest';
import { installDesktop } from '#platform';
import { createConversation } from '#services/conversations';
import { closeDb } from '#services/db';
import { getUnlockedTools, toolRegistry, unlockTools } from '#services/tools';
import { useDatabase } from '#tests/database';
import { createFakeDesktop } from '#tests/fakes/desktop';
import { registerTools } from './tool-catalogue';

const desktop = useDatabase();
registerTools();

test('every native tool can be offered to a provider under its own name, and takes no unknown arguments', () => {
  const offered = toolRegistry.getNormalizedToolsForProvider('openai').map((entry) => entry.function);
  const expected = toolRegistry.getDescriptors().map(({ id }) => ({
    name: id,
    parameters: { type: 'object', additionalProperties: false },
  }));
  expect(offered).toMatchObject(expected);
});

test('an unlocked tool takes its place among the core tools of the lazy surface, also after a restart', () => {
  const { id } = createConversation('model');
  const surface = () =>
    toolRegistry
      .getModelToolSurface('openai', { unlockedNames: getUnlockedTools(id) })
      .map((tool) => tool.function.name);
  const before = ['shell_command', 'enter_plan_mode', 'exit_plan_mode', 'ask_user_question'];
  const after = ['apply_patch', 'view_image', 'update_plan', 'get_goal', 'read_tool_result', 'tool_search'];
  expect(surface()).toEqual([...before, ...after]);

  const found = toolRegistry.resolveToolSearch('select:create_document').map(({ name }) => name);
  unlockTools(id, found);
  closeDb();
  installDesktop(createFakeDesktop(desktop.userData));
  expect(surface()).toEqual([...before, 'create_document', ...after]);
});
