/*
 * Tests over HTTP in which order the provider picks its replies, and what strict mode refuses.
 * Every test starts a provider of its own, which is closed when the test finishes. The helper
 * boils each answer down to one text, the error message if there is one and else the content, so
 * replies and refusals are compared alike.
 */
import { expect, onTestFinished, test } from 'vitest';
import type { ApiMessage } from '#services/providers';
import { type ProviderOptions, startScriptedProvider } from './server';

const user = (content: string): ApiMessage => ({ role: 'user', content });
const result = (id: string): ApiMessage => ({ role: 'tool', content: 'ok', tool_call_id: id });
const reply: ApiMessage = { role: 'assistant', content: 'b' };
const calling = (id: string, name = 'read_file', args = '{}'): ApiMessage => ({
  role: 'assistant',
  content: null,
  tool_calls: [{ id, type: 'function', function: { name, arguments: args } }],
});

async function start(options?: ProviderOptions) {
  const provider = await startScriptedProvider(options);
  onTestFinished(provider.close);
  async function ask(...messages: ApiMessage[]): Promise<string> {
    // A conversation that opens with exactly "No tools" offers none, which lets a row of the table
    // below choose this through its messages alone.
    const tools = messages[0]?.content === 'No tools' ? [] : [{ type: 'function', function: { name: 'read_file' } }];
    const body = JSON.stringify({ model: provider.model, messages, tools });
    const answer = await (await fetch(`${provider.baseURL}/chat/completions`, { method: 'POST', body })).json();
    return answer.error?.message ?? answer.choices[0].message.content;
  }
  return { provider, ask };
}

test('rules come before the script, and the script before the fallback', async () => {
  const { provider, ask } = await start();
  provider.script('one', (chat) => `two: ${chat.messages[0]?.content}`);
  provider.when('title', 'A', 'B');
  const answers = [];
  // The rule gives A, then B, and keeps B as its last reply. In between, x and y use up the
  // script, so z gets the fallback.
  for (const text of ['a title', 'x', 'a title', 'y', 'a title', 'z']) answers.push(await ask(user(text)));
  expect(answers).toEqual(['A', 'one', 'B', 'two: y', 'B', 'The script has no reply left.']);
});

// Each row holds a part of the expected answer and the messages that bring it about. "Accepted" is
// the fallback reply itself, so that row passes strict mode. The halved emoji arrives as it is,
// since JSON writes a lone surrogate as an escape.
test.each<[string, ApiMessage[]]>([
  ['Accepted', [{ role: 'system', content: '👋' }, user('a'), calling('1'), result('1'), calling('2'), result('2')]],
  ['has no result', [calling('1')]],
  ['has no result', [calling('1'), user('a'), result('1')]],
  ['answers no tool call', [calling('1'), result('1'), result('1')]],
  ['is repeated', [calling('1'), result('1'), calling('1'), result('1')]],
  ['has no id', [calling(''), result('')]],
  ['Invalid tool name', [calling('1', 'mcp.read'), result('1')]],
  ['Invalid tool name', [calling('1', 'x'.repeat(65)), result('1')]],
  ['no JSON object', [calling('1', 'read_file', '{"cut'), result('1')]],
  ['offers no tools', [user('No tools'), calling('1'), result('1')]],
  ['must alternate', [user('a'), user('b')]],
  ['must alternate', [user('a'), reply, reply]],
  ["must be the user's", [calling('1'), result('1')]],
  ["must not be the assistant's", [user('a'), reply]],
  ['must not be empty', [user('a'), { role: 'assistant', content: '' }]],
  ['must not be empty', [user('a'), calling('1'), { ...result('1'), content: '' }]],
  ['must come first', [user('a'), { role: 'system', content: 'b' }]],
  ['half a surrogate pair', [user('👋'.slice(0, 1))]],
])('strict mode: %s', async (answer, messages) => {
  const { provider, ask } = await start({ strict: true });
  provider.otherwise('Accepted');
  expect(await ask(...messages)).toContain(answer);
  // The options are read anew for each request, so this takes effect at once. The same messages
  // are now accepted, which shows that only strict mode had refused them.
  provider.options.strict = false;
  expect(await ask(...messages)).toBe('Accepted');
});
