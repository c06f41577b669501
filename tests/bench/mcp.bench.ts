// Thirty local servers of forty tools each, and three more that neither answer nor leave when they are asked to.
// Beside them fifty plugins of twenty skills each.

import { setTimeout as sleep } from 'node:timers/promises';
import { installDesktop } from '#platform';
import {
  initializePluginLoader,
  initializeSkillLoader,
  initializeSlashCommandLoader,
  mcpManager,
  shutdownPluginLoader,
  shutdownSkillLoader,
  shutdownSlashCommandLoader,
} from '#services/extensions';
import { createFakeDesktop } from '../kit/fakes/desktop';
import { localServer, writeServerList } from '../kit/mcp';
import { tempFolder, writeFiles } from '../kit/temp';
import { figure, measure } from './figures';

const SERVERS = 30;
const PLUGINS = 50;
const SKILLS = 20;
const READS = 1000;
const tools = Array.from({ length: 40 }, (_, index) => `tool_${index}`);

const userData = tempFolder();
installDesktop(createFakeDesktop(userData));
// The three silent servers stand at the end of the list and stay in it for the whole run, so the
// start and the quitting both have to cope with them.
writeServerList(userData, [
  ...Array.from({ length: SERVERS }, (_, index) => localServer(`server-${index}`, { tools })),
  ...['a', 'b', 'c'].map((id) => localServer(id, { fault: 'silent' })),
]);

for (let plugin = 0; plugin < PLUGINS; plugin++) {
  // Pairs of path and text, which become the entries of one object below. Over all plugins they
  // make 50 × 20 = 1,000 skills.
  const skills = Array.from({ length: SKILLS }, (_, skill) => [
    `skills/skill-${skill}/skill.md`,
    `---\nname: Skill ${plugin}.${skill}\ndescription: What it is for\n---\n${'A line of instructions.\n'.repeat(100)}`,
  ]);
  const id = `p${plugin}`;
  writeFiles(`${userData}/plugins/${id}`, { 'plugin.json': JSON.stringify({ id }), ...Object.fromEntries(skills) });
}

const loaders = await measure(() => {
  initializeSkillLoader();
  initializePluginLoader();
  initializeSlashCommandLoader();
});
figure("Plugins, the loaders' start with 1000 skills", loaders.ms, 'ms', 'aim: 1000 ms with MCP');
/**
 * The start is timed apart from the connections, which the next measurement waits for.
 */
const start = await measure(mcpManager.initialize);
figure('MCP, the start with 33 servers', start.ms, 'ms', 'aim: 1000 ms with the loaders');
const connecting = await measure(async () => {
  // Waits for thirty entries and not for 33, since the silent servers cannot be counted on for
  // any. The short sleep leaves the event loop free, so longer pauses in it come from the
  // connecting.
  while (mcpManager.getAllTools().length < SERVERS) await sleep(5);
});
figure('MCP, until 30 servers are connected', connecting.ms, 'ms');
figure('MCP, longest pause meanwhile', connecting.longestPauseMs, 'ms');
/**
 * One call may be too short to time well, so 1,000 run in a row and the total is divided: 2,000 ms
 * would mean 2 ms each.
 */
const reads = await measure(() => Array.from({ length: READS }, mcpManager.getAllTools));
figure('MCP, getAllTools of 1200 tools', reads.ms / READS, 'ms', 'aim: 5 ms');
/**
 * The silent servers have not been stopped before this, so the time includes what it takes to be
 * rid of them.
 */
const quitting = await measure(async () => {
  await mcpManager.shutdown();
  shutdownSkillLoader();
  shutdownPluginLoader();
  shutdownSlashCommandLoader();
});
figure('MCP and loaders, quitting', quitting.ms, 'ms', 'aim: 10000 ms');
