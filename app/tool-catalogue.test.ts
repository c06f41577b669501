/*
 * Checks that the descriptors of the registered native tools survive the conversion to a
 * provider's format.
 */
import { expect, test } from 'vitest';
import { toolRegistry } from '#services/tools';
import { useDatabase } from '#tests/database';
import { registerTools } from './tool-catalogue';

useDatabase();
registerTools();

test('every native tool can be offered to a provider under its own name, and takes no unknown arguments', () => {
  const offered = toolRegistry.getNormalizedToolsForProvider('openai').map((entry) => entry.function);
  const expected = toolRegistry.getDescriptors().map(({ id }) => ({
    name: id,
    parameters: { type: 'object', additionalProperties: false },
  }));
  // For arrays this also compares length and order, while each entry may carry further properties,
  // such as a description.
  expect(offered).toMatchObject(expected);
});
