// The library's own stdio transport makes no process group, lets the child inherit the open terminals, and ends the
// server at the first answer above 10 MB. This one starts it through `launch`.

import { mkdirSync } from 'node:fs';
import { deserializeMessage, serializeMessage } from '@modelcontextprotocol/sdk/shared/stdio.js';
import type { Transport } from '@modelcontextprotocol/sdk/shared/transport.js';
import type { JSONRPCMessage } from '@modelcontextprotocol/sdk/types.js';
import type { McpServerConfig } from '#bridge';
import { cutText, redactSecrets, sha256Hex, userDataPath } from '#services/base';
import { environmentWith, type LaunchedProcess, launch, type ProcessEnding, throughBatchFile } from '#services/exec';

const KEPT_ERROR_CHARS = 4096;
const SHOWN_CHARS = 500;
const MAX_LINE_CHARS = 64 * 1024 * 1024;

export class StdioTransport implements Transport {
  onmessage?: (message: JSONRPCMessage) => void;
  onerror?: (error: Error) => void;
  /** Called when the process has ended, whoever ended it. */
  onclose?: () => void;
  /** Why the process ended, with the last that it wrote to its standard error. */
  ending?: string;

  #process?: LaunchedProcess;
  #isClosed = false;
  #line = '';
  #errorOutput = '';

  constructor(private readonly config: McpServerConfig) {}

  async start(): Promise<void> {
    const { id, command, args = [], env } = this.config;
    if (!command) throw new Error('stdio transport requires a command');
    // In a project's folder, npx would run the project's own copy of a package.
    const cwd = userDataPath('mcp-folders', sha256Hex(id).slice(0, 16));
    mkdirSync(cwd, { recursive: true });
    const spec = throughBatchFile({ cmd: command, args, cwd, env: environmentWith(env), hasInput: true });
    this.#process = await launch(spec, (stream, text) => {
      if (stream === 'stdout') this.#read(text);
      else this.#errorOutput = (this.#errorOutput + text).slice(-KEPT_ERROR_CHARS);
    });
    void this.#process.finished.then((ending) => {
      this.ending = this.#describe(ending);
      this.onclose?.();
    });
    if (!this.#isClosed) return;
    await this.close();
    throw new Error('Connection closed');
  }

  /** A write fails only when the process is gone, and its end fails the requests with a better reason. */
  async send(message: JSONRPCMessage): Promise<void> {
    this.#process?.input?.write(serializeMessage(message));
  }

  async close(): Promise<void> {
    this.#isClosed = true;
    this.#process?.input?.end();
    this.#process?.end();
    await this.#process?.finished;
  }

  #read(text: string): void {
    for (const [index, piece] of text.split('\n').entries()) {
      if (index > 0) this.#endLine();
      // A line without end must not fill the memory. What is kept of it does not parse, which costs its call.
      if (this.#line.length < MAX_LINE_CHARS) this.#line += piece;
    }
  }

  #endLine(): void {
    const line = this.#line.trim();
    this.#line = '';
    try {
      if (line) this.onmessage?.(deserializeMessage(line));
    } catch {
      this.onerror?.(new Error(`Not a protocol message: ${redactSecrets(cutText(line, SHOWN_CHARS))}`));
    }
  }

  #describe({ error, exitCode, signal }: ProcessEnding): string {
    const lastWords = redactSecrets(this.#errorOutput).trim().slice(-SHOWN_CHARS).toWellFormed();
    return error ?? `The server ended with ${signal ?? `status ${exitCode}`}${lastWords && `: ${lastWords}`}`;
  }
}
