// `npm run provider -- [script.json]` serves a script, so that the program can be tried without any key.

import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { type ProviderOptions, type Reply, startScriptedProvider } from './server';

/** Fixed, so that the endpoint has to be entered only once. */
const DEFAULT_PORT = 4891;

interface ScriptFile extends ProviderOptions {
  /** One for each request, in turn. */
  replies?: Reply[];
  /** The reply to every request whose messages hold the text. */
  when?: Record<string, Reply>;
  otherwise?: Reply;
}

const file = process.argv[2] ?? join(import.meta.dirname, 'example.json');
const { replies = [], when = {}, otherwise, ...options }: ScriptFile = JSON.parse(readFileSync(file, 'utf8'));

const provider = await startScriptedProvider({ port: DEFAULT_PORT, ...options });
provider.script(...replies);
for (const [text, reply] of Object.entries(when)) provider.when(text, reply);
if (otherwise !== undefined) provider.otherwise(otherwise);

console.log(`The scripted provider listens at ${provider.baseURL} until you press Ctrl+C.

In Settings → API Keys, add a custom endpoint with this address and the id "gpu-box". Then add its model
"${provider.model}" in Settings → Models. Or put these members into settings.json in the data folder:

${JSON.stringify(provider.settings, null, 2)}`);
