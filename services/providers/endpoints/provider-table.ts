import type { CatalogStrategy, ProviderDescriptor } from '#bridge';

type Row = [id: string, label: string, baseURL: string, docsUrl: string, more?: Partial<ProviderDescriptor>];

const GITHUB_CATALOG: CatalogStrategy = {
  kind: 'url',
  url: 'https://models.github.ai/catalog/models',
  format: 'array',
  auth: 'bearer',
};
const SILICONFLOW_CATALOG: CatalogStrategy = {
  kind: 'url',
  url: 'https://api.siliconflow.com/v1/models?type=text',
  format: 'openai',
  auth: 'bearer',
};
const REKA_CATALOG: CatalogStrategy = {
  kind: 'url',
  url: 'https://api.reka.ai/v1/models',
  format: 'array',
  auth: 'x-api-key',
};
const DEEPINFRA_CATALOG: CatalogStrategy = {
  kind: 'url',
  url: 'https://api.deepinfra.com/models/list',
  format: 'deepinfra',
  auth: 'none',
};

// biome-ignore format: a table, one provider a line
const ROWS: Row[] = [
  ['deepseek', 'DeepSeek', 'https://api.deepseek.com/v1', 'https://platform.deepseek.com/api_keys'],
  ['google', 'Google AI (Gemma)', 'https://generativelanguage.googleapis.com/v1beta/openai/', 'https://aistudio.google.com/apikey'],
  ['dashscope', 'Alibaba DashScope (Qwen)', 'https://dashscope-intl.aliyuncs.com/compatible-mode/v1', 'https://www.alibabacloud.com/help/en/model-studio/get-api-key'],
  ['openrouter', 'OpenRouter (optional aggregator)', 'https://openrouter.ai/api/v1', 'https://openrouter.ai/keys'],
  ['zhipu', 'Zhipu AI (GLM)', 'https://open.bigmodel.cn/api/paas/v4/', 'https://open.bigmodel.cn/usercenter/apikeys'],
  ['openai', 'OpenAI', 'https://api.openai.com/v1', 'https://platform.openai.com/api-keys', { keyHint: 'sk-...' }],
  ['anthropic', 'Anthropic (Claude)', 'https://api.anthropic.com/v1/', 'https://console.anthropic.com/settings/keys', { keyHint: 'sk-ant-...' }],
  ['xai', 'xAI (Grok)', 'https://api.x.ai/v1', 'https://console.x.ai', { keyHint: 'xai-...' }],
  ['mistral', 'Mistral AI', 'https://api.mistral.ai/v1', 'https://console.mistral.ai/api-keys'],
  ['moonshot', 'Moonshot AI (Kimi)', 'https://api.moonshot.ai/v1', 'https://platform.moonshot.ai/console/api-keys', { keyHint: 'sk-...' }],
  ['groq', 'Groq', 'https://api.groq.com/openai/v1', 'https://console.groq.com/keys', { keyHint: 'gsk_...' }],
  ['together', 'Together AI', 'https://api.together.xyz/v1', 'https://api.together.ai/settings/api-keys'],
  ['fireworks', 'Fireworks AI', 'https://api.fireworks.ai/inference/v1', 'https://app.fireworks.ai/settings/users/api-keys'],
  ['cerebras', 'Cerebras Inference', 'https://api.cerebras.ai/v1', 'https://cloud.cerebras.ai', { keyHint: 'csk-...' }],
  ['huggingface', 'Hugging Face (Inference Providers)', 'https://router.huggingface.co/v1', 'https://huggingface.co/settings/tokens', { keyHint: 'hf_...' }],
  ['aihubmix', 'AIHubMix (multi-model)', 'https://aihubmix.com/v1', 'https://aihubmix.com/token'],
  ['freellmapi', 'FreeLLMAPI (self-hosted)', 'http://127.0.0.1:3001/v1', 'http://127.0.0.1:3001', { keyHint: 'freellmapi-...', baseUrlConfigurable: true }],
  ['cohere', 'Cohere', 'https://api.cohere.ai/compatibility/v1', 'https://dashboard.cohere.com/api-keys'],
  ['minimax', 'MiniMax', 'https://api.minimax.io/v1', 'https://platform.minimax.io/user-center/basic-information/interface-key'],
  ['nvidia', 'NVIDIA API Catalog / NIM', 'https://integrate.api.nvidia.com/v1', 'https://build.nvidia.com/settings/api-keys', { keyHint: 'nvapi-...' }],
  ['github-models', 'GitHub Models', 'https://models.github.ai/inference', 'https://github.com/settings/personal-access-tokens', { keyHint: 'github_pat_...', catalog: GITHUB_CATALOG }],
  ['sambanova', 'SambaNova Cloud', 'https://api.sambanova.ai/v1', 'https://cloud.sambanova.ai/apis'],
  ['siliconflow', 'SiliconFlow', 'https://api.siliconflow.com/v1', 'https://cloud.siliconflow.com/account/ak', { catalog: SILICONFLOW_CATALOG }],
  ['reka', 'Reka AI', 'https://api.reka.ai/v1', 'https://platform.reka.ai/apikeys', { catalog: REKA_CATALOG }],
  ['sealion', 'AI Singapore (SEA-LION)', 'https://api.sea-lion.ai/v1', 'https://playground.sea-lion.ai/key-manager'],
  ['deepinfra', 'DeepInfra', 'https://api.deepinfra.com/v1/openai', 'https://deepinfra.com/dash/api_keys', { catalog: DEEPINFRA_CATALOG }],
  ['hyperbolic', 'Hyperbolic', 'https://api.hyperbolic.xyz/v1', 'https://app.hyperbolic.ai/settings/api-keys'],
  ['perplexity', 'Perplexity (Sonar)', 'https://api.perplexity.ai', 'https://www.perplexity.ai/settings/api', { keyHint: 'pplx-...', catalog: { kind: 'unsupported' } }],
  ['sarvam', 'Sarvam AI', 'https://api.sarvam.ai/v1', 'https://dashboard.sarvam.ai'],
  ['inception', 'Inception Labs', 'https://api.inceptionlabs.ai/v1', 'https://platform.inceptionlabs.ai'],
  ['meta', 'Meta (Muse)', 'https://api.meta.ai/v1', 'https://dev.meta.ai', { keyHint: 'LLM|...' }],
  ['ollama', 'Ollama (local)', 'http://127.0.0.1:11434/v1', 'https://ollama.com/download', { keyOptional: true }],
  ['lmstudio', 'LM Studio (local)', 'http://127.0.0.1:1234/v1', 'https://lmstudio.ai', { keyOptional: true }],
];

/** The built-in providers by id, in the order of every provider list. */
export const PROVIDERS: ReadonlyMap<string, ProviderDescriptor> = new Map(
  ROWS.map(([id, label, baseURL, docsUrl, more]) => [id, { id, label, baseURL, keyEnv: id, docsUrl, ...more }]),
);
