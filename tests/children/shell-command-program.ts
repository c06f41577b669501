// The whole program, which also runs a call of a shell tool for each line of JSON on its standard input.
// The line holds the arguments, and in `tool` the name of the tool unless that is "shell_command".

import { createInterface } from 'node:readline';
import { shellCommandTool, shellOutputTool } from '#services/exec';
import { startApplication } from '../../app/start';

await startApplication();
for await (const line of createInterface(process.stdin)) {
  const { tool, ...args } = JSON.parse(line);
  const { handler } = tool === 'shell_output' ? shellOutputTool : shellCommandTool;
  console.log(`Answer ${JSON.stringify(await handler(args, { conversationId: 'task' }))}`);
}
