import { expect, test } from 'vitest';
import { ToolCallSlots } from './tool-call-slots';

type Fragment = [index?: number, id?: string, name?: string, args?: string];
const _ = undefined;

// biome-ignore format: a table
test.each<[string, Fragment[], string[]]>([
  ['interleaved calls, in order of creation', [[1, 'b', 'y', '{'], [0, 'a', 'x', '['], [1, _, _, '}'], [0, '', '', ']']], ['b y {}', 'a x []']],
  ['whole calls that share an index', [[0, 'a', 'x', '{"p":1}'], [0, 'b', 'x', '{"p"'], [0, _, _, ':2}']], ['a x {"p":1}', 'b x {"p":2}']],
  ['a new id and name amid the arguments', [[0, 'a', 'x', '{'], [0, 'b', 'y', '}']], ['b y {}']],
  ['a late id, and a late name', [[0, _, 'x', '{}'], [0, 'a'], [0, 'a', 'y']], ['a y {}']],
  ['ids without indexes', [[_, 'a', 'x', '{'], [_, 'b', 'y', '['], [_, 'a', _, '}'], [1, _, _, ']']], ['a x {}', 'b y []']],
  ['counting from 1, then no index', [[1, 'a', 'x', '{'], [_, _, _, '}'], [_, 'b', 'y', '['], [_, _, _, ']']], ['a x {}', 'b y []']],
  ['neither index nor id', [[_, _, 'x', '{'], [_, _, _, '}']], [' x {}']],
])('%s', (_title, fragments, expected) => {
  const slots = new ToolCallSlots();
  for (const [index, id, name, args] of fragments) slots.add({ index, id, function: { name, arguments: args } });
  expect(slots.calls.map((call) => `${call.id} ${call.function.name} ${call.function.arguments}`)).toEqual(expected);
});
