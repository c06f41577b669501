// What it costs to redact a tool's output, and to build the tool list of a round.

import { redactSecrets } from '#services/base';
import { mcpTools, toolRegistry } from '#services/tools';
import { registerTools } from '../../app/tool-catalogue';
import { figure, measure } from './figures';

const CHARACTERS = 30_000;
const ROUNDS = 50;

for (const piece of ['token.', 'token=', 'token="', 'token: bearer ']) {
  const text = piece.repeat(CHARACTERS).slice(0, CHARACTERS);
  const { ms } = await measure(() => redactSecrets(text));
  figure(`redacting 30,000 characters of ${JSON.stringify(piece)} repeated`, ms, 'ms', 'aim: under 50');
}

registerTools();
const { description, inputSchema } = toolRegistry.getById('update_plan')!;
const tools = Array.from({ length: 40 }, (_, index) => ({ name: `tool_${index}`, description, inputSchema }));
// The colon makes every one of these tools need an alias.
const servers = Array.from({ length: 30 }, (_, index) => ({ serverId: `plugin:server${index}`, tools }));
mcpTools.fill({ ...mcpTools.get(), getAllTools: () => servers });

const { ms } = await measure(() => {
  for (let round = 0; round < ROUNDS; round++) toolRegistry.getNormalizedToolsForProvider('openai');
});
figure(`building a list of ${toolRegistry.getDescriptors().length} tools`, ms / ROUNDS, 'ms', 'aim: under 25');
