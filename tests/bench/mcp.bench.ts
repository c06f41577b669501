// Thirty local servers of forty tools each, and three more that neither answer nor leave when they are asked to.

import { setTimeout as sleep } from 'node:timers/promises';
import { installDesktop } from '#platform';
import { mcpManager } from '#services/extensions';
import { createFakeDesktop } from '../kit/fakes/desktop';
import { localServer, writeServerList } from '../kit/mcp';
import { tempFolder } from '../kit/temp';
import { figure, measure } from './figures';

const SERVERS = 30;
const READS = 1000;
const tools = Array.from({ length: 40 }, (_, index) => `tool_${index}`);

const userData = tempFolder();
installDesktop(createFakeDesktop(userData));
writeServerList(userData, [
  ...Array.from({ length: SERVERS }, (_, index) => localServer(`server-${index}`, { tools })),
  ...['a', 'b', 'c'].map((id) => localServer(id, { fault: 'silent' })),
]);

const start = await measure(mcpManager.initialize);
figure('MCP, the start with 33 servers', start.ms, 'ms', 'aim: 1000 ms with the loaders');
const connecting = await measure(async () => {
  while (mcpManager.getAllTools().length < SERVERS) await sleep(5);
});
figure('MCP, until 30 servers are connected', connecting.ms, 'ms');
figure('MCP, longest pause meanwhile', connecting.longestPauseMs, 'ms');
const reads = await measure(() => Array.from({ length: READS }, mcpManager.getAllTools));
figure('MCP, getAllTools of 1200 tools', reads.ms / READS, 'ms', 'aim: 5 ms');
figure('MCP, quitting', (await measure(mcpManager.shutdown)).ms, 'ms', 'aim: 10000 ms');
