/**
 * Sorts the ids of the built-in providers under titled headings, and flattens them into a set for
 * quick lookup. The provider card treats an id missing from that set as a custom endpoint and
 * offers to remove it, so a new built-in provider must be listed in a group.
 */
export const PROVIDER_GROUPS = [
  {
    title: 'Frontier labs',
    ids: [
      'openai',
      'anthropic',
      'xai',
      'deepseek',
      'moonshot',
      'mistral',
      'zhipu',
      'google',
      'dashscope',
      'cohere',
      'minimax',
      'meta',
    ],
  },
  {
    title: 'Open-source hosts & aggregators',
    ids: [
      'openrouter',
      'aihubmix',
      'groq',
      'together',
      'fireworks',
      'cerebras',
      'huggingface',
      'nvidia',
      'github-models',
      'sambanova',
      'siliconflow',
      'deepinfra',
      'hyperbolic',
    ],
  },
  { title: 'Regional & specialist labs', ids: ['reka', 'sealion', 'perplexity', 'sarvam', 'inception'] },
  { title: 'Local runtimes & gateways', ids: ['freellmapi', 'ollama', 'lmstudio'] },
];

/** The built-in providers. Every other one is a custom endpoint. */
export const GROUPED_IDS = new Set(PROVIDER_GROUPS.flatMap(({ ids }) => ids));
