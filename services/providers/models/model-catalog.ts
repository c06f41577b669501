/*
 * Holds the built-in models as a compact table and expands it once, at load, into the descriptors
 * that the rest of the program reads. Each row is a tuple, and the ability letters become flags.
 * The wire id starts out as the row's own id, and the optional last object is spread on top, so it
 * wins over everything before it. Helpers fill in what several rows share. A second table leads
 * retired ids to current ones; live imports treat its keys as taken, so a retired id cannot come
 * to mean another model.
 */
import type { ModelDescriptor, ModelTier } from '#bridge';

/** T: the model calls tools. V: it has vision. R: it always reasons. */
type Abilities = `${'T' | '-'}${'V' | '-'}${'R' | '-'}`;

/**
 * The id has to be unique across providers, since tasks and settings store it alone. The wire id
 * need not be: `openai/gpt-oss-120b` is used by the groq, together and huggingface rows, which is
 * why their ids carry a prefix. Without `apiModelId` in the last element, the id itself is sent.
 * Example: `glm-5.2-1m` with `TV-` gets tools and vision, has no `isReasoner` field at all, and
 * goes out as `glm-5.2[1m]`. Abilities must keep their order to compile, so `VT-` is refused,
 * although the expansion only looks for the letters.
 */
type Row = [
  id: string,
  name: string,
  provider: string,
  contextWindow: number,
  abilities: Abilities,
  tier: ModelTier,
  description: string,
  more?: Partial<ModelDescriptor>,
];

/**
 * The four values in which the models of this series differ; provider, context window, abilities
 * and description are the same for all and are added by `miniMaxM2Row`. The wire id is required
 * here, unlike in a full row, because it never equals the id: the provider's spelling has
 * capitals, as in `MiniMax-M2.7` against `minimax-m2.7`. Leaving it out would send the lower-case
 * id instead.
 */
type MiniMaxM2 = [id: string, name: string, apiModelId: string, tier: ModelTier];

/**
 * Order matters twice. These entries are spread into the main table as they stand, so it is also
 * their order in the model picker. And when a provider's list cannot be read, the key test chats
 * with its first `flash` model, or its first model if it has none: for minimax that is
 * `minimax-m2.7-highspeed`, sent as `MiniMax-M2.7-highspeed`. The same rule holds for the main
 * table, where google is probed with `gemini-3.7-flash` because the Gemma rows above it are
 * `open`. Moving a row or changing its tier can therefore change which model a key is tested with.
 */
const MINIMAX_M2_SERIES: MiniMaxM2[] = [
  ['minimax-m2.7', 'MiniMax M2.7', 'MiniMax-M2.7', 'pro'],
  ['minimax-m2.7-highspeed', 'MiniMax M2.7 HighSpeed', 'MiniMax-M2.7-highspeed', 'flash'],
  ['minimax-m2.5', 'MiniMax M2.5', 'MiniMax-M2.5', 'pro'],
  ['minimax-m2.5-highspeed', 'MiniMax M2.5 HighSpeed', 'MiniMax-M2.5-highspeed', 'flash'],
  ['minimax-m2.1', 'MiniMax M2.1', 'MiniMax-M2.1', 'pro'],
  ['minimax-m2.1-highspeed', 'MiniMax M2.1 HighSpeed', 'MiniMax-M2.1-highspeed', 'flash'],
  ['minimax-m2', 'MiniMax M2', 'MiniMax-M2', 'pro'],
];

/**
 * Turns a short entry into an ordinary row, so the expansion into descriptors needs no special
 * case for this series. It is passed straight to `map`, which also hands over an index and the
 * array; taking a single parameter keeps those out, so a second one should not be added lightly.
 * `minimax-m3` does not come through here: it has its own row, as it differs in context window,
 * vision and output cap.
 */
function miniMaxM2Row([id, name, apiModelId, tier]: MiniMaxM2): Row {
  const description = 'MiniMax M2-series reasoning model through its OpenAI-compatible endpoint.';
  // `T-R` gives tools and reasoning but no vision, so each model of the series ends up with
  // `supportsTools` true, `supportsVision` false and `isReasoner` true. The last object carries
  // the wire id only, so no output cap is set, unlike for `minimax-m3`. A change to the window of
  // 204,800 tokens or to the abilities hits all seven models at once; one that departs from them
  // needs a full row of its own in the main table.
  return [id, name, 'minimax', 204_800, 'T-R', tier, description, { apiModelId }];
}

/** For models that could otherwise spend a whole answer on reasoning and never reach the tool call. */
function capped(defaultMaxTokens: number): Partial<ModelDescriptor> {
  // Sets both fields together, so that no row gets the flag without a limit to go with it. The
  // result fills the last element of a row: `capped(8_192)` gives `mercury-2` half the limit of
  // the others, which use 16,384. A row has just one such element, so a model that also needs a
  // wire id has to merge the two, as `minimax-m3` does by spreading this result next to its
  // `apiModelId`.
  return { defaultMaxTokens, reasoningCapOnToolUse: true };
}

// No anthropic row reasons or is capped: its OpenAI-compatible endpoint ignores the effort and returns no reasoning.
// biome-ignore format: a table, one model a line
const ROWS: Row[] = [
  ['deepseek-v4-pro', 'DeepSeek V4 Pro', 'deepseek', 1_000_000, 'T--', 'pro', 'The strongest DeepSeek model, for hard coding and analysis.', capped(16_384)],
  ['deepseek-v4-flash', 'DeepSeek V4 Flash', 'deepseek', 1_000_000, 'T--', 'flash', 'Quick DeepSeek model for everyday work.', capped(16_384)],
  ['gemma-3-27b-it', 'Gemma 3 27B', 'google', 131_072, 'TV-', 'open', 'The larger open Gemma 3 model; reads images.'],
  ['gemma-3-12b-it', 'Gemma 3 12B', 'google', 131_072, 'TV-', 'open', 'The smaller open Gemma 3 model; reads images.'],
  ['gemma-4-31b-it-google', 'Gemma 4 31B (Google AI)', 'google', 262_144, 'TV-', 'open', 'Open Gemma 4 model, served by Google AI.', { apiModelId: 'gemma-4-31b-it' }],
  ['gemma-4-26b-a4b-it-google', 'Gemma 4 26B A4B (Google AI)', 'google', 262_144, 'TV-', 'open', 'Open mixture-of-experts Gemma 4, served by Google AI.', { apiModelId: 'gemma-4-26b-a4b-it' }],
  ['qwen3-max', 'Qwen3 Max', 'dashscope', 262_144, 'T--', 'pro', 'Large general Qwen3 model.'],
  ['qwen3-coder-plus', 'Qwen3 Coder Plus', 'dashscope', 1_000_000, 'T--', 'coder', 'Qwen3 for coding across large repositories.'],
  ['qwen3-coder-flash', 'Qwen3 Coder Flash', 'dashscope', 1_000_000, 'T--', 'coder', 'The quicker Qwen3 coding model.'],
  ['qwen3.5-plus', 'Qwen 3.5 Plus', 'dashscope', 1_000_000, '-V-', 'pro', 'Reads images and long texts; no tool calls.'],
  ['qwen3.5-flash', 'Qwen 3.5 Flash', 'dashscope', 1_000_000, '-V-', 'flash', 'Quick, reads images; no tool calls.'],
  ['qwen-long', 'Qwen Long', 'dashscope', 10_000_000, '---', 'pro', 'For very long documents; no tool calls.'],
  ['glm-5.2', 'GLM 5.2', 'zhipu', 128_000, 'TV-', 'pro', 'General GLM model; reads images.'],
  ['glm-5.2-1m', 'GLM 5.2 (1M context)', 'zhipu', 1_000_000, 'TV-', 'pro', 'GLM 5.2 for very long tasks.', { apiModelId: 'glm-5.2[1m]' }],
  ['gpt-5.6', 'GPT-5.6 (Sol)', 'openai', 1_050_000, 'TV-', 'pro', 'The strongest GPT-5.6 model.'],
  ['gpt-5.6-terra', 'GPT-5.6 Terra', 'openai', 1_050_000, 'TV-', 'pro', 'The balanced GPT-5.6 model.'],
  ['gpt-5.6-luna', 'GPT-5.6 Luna', 'openai', 1_050_000, 'TV-', 'flash', 'The quickest GPT-5.6 model.'],
  ['gpt-5.5', 'GPT-5.5', 'openai', 1_050_000, 'TV-', 'pro', 'The previous GPT generation.'],
  ['claude-opus-4-8', 'Claude Opus 4.8', 'anthropic', 1_000_000, 'TV-', 'pro', 'The previous Opus generation.'],
  ['claude-sonnet-5', 'Claude Sonnet 5', 'anthropic', 1_000_000, 'TV-', 'pro', 'The balanced Claude model.'],
  ['claude-haiku-4-5', 'Claude Haiku 4.5', 'anthropic', 200_000, 'TV-', 'flash', 'The quickest Claude model.'],
  ['grok-4.5', 'Grok 4.5', 'xai', 500_000, 'TV-', 'pro', 'General Grok model; reads images.'],
  ['grok-4.3', 'Grok 4.3', 'xai', 1_000_000, 'TV-', 'pro', 'Earlier Grok model with a longer context.'],
  ['grok-build-0.1', 'Grok Build 0.1', 'xai', 256_000, 'TV-', 'coder', 'Grok for building software.'],
  ['grok-4.20-reasoning', 'Grok 4.20 Reasoning', 'xai', 1_000_000, 'TVR', 'reasoner', 'Grok 4.20, reasoning before every answer.'],
  ['grok-4.20-non-reasoning', 'Grok 4.20 Non-Reasoning', 'xai', 1_000_000, 'TV-', 'pro', 'Grok 4.20, answering at once.'],
  ['grok-4.20-multi-agent', 'Grok 4.20 Multi-Agent', 'xai', 1_000_000, 'TVR', 'reasoner', 'Grok 4.20 with several agents on one question.'],
  ['mistral-large-latest', 'Mistral Large (latest)', 'mistral', 262_144, 'TV-', 'pro', 'The largest Mistral model.'],
  ['mistral-medium-latest', 'Mistral Medium (latest)', 'mistral', 262_144, 'TV-', 'pro', 'The balanced Mistral model.'],
  ['mistral-small-latest', 'Mistral Small (latest)', 'mistral', 131_072, 'T--', 'flash', 'Quick Mistral model for everyday work.'],
  ['codestral-latest', 'Codestral (latest)', 'mistral', 256_000, 'T--', 'coder', 'Mistral for writing code.'],
  ['kimi-k3', 'Kimi K3', 'moonshot', 1_048_576, 'TVR', 'pro', 'The strongest Kimi model, for long tasks.'],
  ['kimi-k2.7-code', 'Kimi K2.7 Code', 'moonshot', 262_144, 'TVR', 'coder', 'Reasoning Kimi model for coding.'],
  ['kimi-k2.7-code-highspeed', 'Kimi K2.7 Code HighSpeed', 'moonshot', 262_144, 'TVR', 'coder', 'Kimi K2.7 Code, served faster.'],
  ['kimi-k2.6', 'Kimi K2.6', 'moonshot', 262_144, 'TVR', 'pro', 'General reasoning Kimi model.'],
  ['kimi-k2.5', 'Kimi K2.5', 'moonshot', 262_144, 'TVR', 'pro', 'Earlier reasoning Kimi model.'],
  ['groq-llama-3.3-70b', 'Llama 3.3 70B (Groq)', 'groq', 131_072, 'T--', 'open', 'Large open Llama model, served by Groq.', { apiModelId: 'llama-3.3-70b-versatile' }],
  ['groq-llama-3.1-8b', 'Llama 3.1 8B (Groq)', 'groq', 131_072, 'T--', 'flash', 'Small, quick Llama model, served by Groq.', { apiModelId: 'llama-3.1-8b-instant' }],
  ['groq-gpt-oss-120b', 'GPT-OSS 120B (Groq)', 'groq', 131_072, 'T--', 'open', 'The larger open GPT model, served by Groq.', { apiModelId: 'openai/gpt-oss-120b' }],
  ['groq-gpt-oss-20b', 'GPT-OSS 20B (Groq)', 'groq', 131_072, 'T--', 'open', 'The smaller open GPT model, served by Groq.', { apiModelId: 'openai/gpt-oss-20b' }],
  ['together-llama-3.3-70b', 'Llama 3.3 70B Turbo (Together)', 'together', 131_072, 'T--', 'open', 'Large open Llama model, served by Together.', { apiModelId: 'meta-llama/Llama-3.3-70B-Instruct-Turbo' }],
  ['together-deepseek-v4-pro', 'DeepSeek V4 Pro (Together)', 'together', 512_000, 'T--', 'pro', 'DeepSeek V4 Pro, served by Together.', { apiModelId: 'deepseek-ai/DeepSeek-V4-Pro' }],
  ['together-gpt-oss-120b', 'GPT-OSS 120B (Together)', 'together', 128_000, 'T--', 'open', 'Open GPT model, served by Together.', { apiModelId: 'openai/gpt-oss-120b' }],
  ['together-kimi-k2.6', 'Kimi K2.6 (Together)', 'together', 262_144, 'T--', 'pro', 'Kimi K2.6, served by Together.', { apiModelId: 'moonshotai/Kimi-K2.6' }],
  ['fireworks-gpt-oss-120b', 'GPT-OSS 120B (Fireworks)', 'fireworks', 131_072, 'T--', 'open', 'Open GPT model, served by Fireworks.', { apiModelId: 'accounts/fireworks/models/gpt-oss-120b' }],
  ['cerebras-gpt-oss-120b', 'GPT-OSS 120B (Cerebras)', 'cerebras', 131_072, 'T--', 'open', 'Open GPT model, served by Cerebras.', { apiModelId: 'gpt-oss-120b' }],
  ['cerebras-gemma-4-31b', 'Gemma 4 31B (Cerebras)', 'cerebras', 131_072, 'T--', 'open', 'Open Gemma 4 model, served by Cerebras.', { apiModelId: 'gemma-4-31b' }],
  ['cerebras-glm-4.7', 'GLM 4.7 (Cerebras)', 'cerebras', 131_072, 'T--', 'open', 'Open GLM model, served by Cerebras.', { apiModelId: 'zai-glm-4.7' }],
  ['hf-gpt-oss-120b', 'GPT-OSS 120B (HF router)', 'huggingface', 131_072, 'T--', 'open', 'Open GPT model, routed by Hugging Face.', { apiModelId: 'openai/gpt-oss-120b' }],
  ['hf-llama-3.3-70b', 'Llama 3.3 70B (HF router)', 'huggingface', 131_072, 'T--', 'open', 'Open Llama model, routed by Hugging Face.', { apiModelId: 'meta-llama/Llama-3.3-70B-Instruct' }],
  ['hf-glm-5.2', 'GLM 5.2 (HF router)', 'huggingface', 262_144, 'T--', 'open', 'Open GLM model, routed by Hugging Face.', { apiModelId: 'zai-org/GLM-5.2' }],
  ['cohere-command-a-plus', 'Command A Plus', 'cohere', 256_000, 'TVR', 'pro', 'Reasoning Cohere model; reads images.', { apiModelId: 'command-a-plus-05-2026' }],
  ['cohere-command-a', 'Command A', 'cohere', 256_000, 'T--', 'pro', 'General Cohere model for tool use.', { apiModelId: 'command-a-03-2025' }],
  ...MINIMAX_M2_SERIES.map(miniMaxM2Row),
  ['reka-flash', 'Reka Flash', 'reka', 128_000, 'TV-', 'flash', 'Quick Reka model; reads images.'],
  ['reka-edge', 'Reka Edge', 'reka', 32_000, 'TV-', 'open', 'Small Reka model; reads images.'],
  ['reka-flash-research', 'Reka Flash Research', 'reka', 128_000, 'T--', 'reasoner', 'Reka for research questions.'],
  ['sealion-gemma-v4-27b', 'Gemma SEA-LION v4 27B', 'sealion', 131_072, '---', 'open', 'For Southeast Asian languages; no tool calls.', { apiModelId: 'aisingapore/Gemma-SEA-LION-v4-27B-IT' }],
  ['sealion-llama-v3.5-70b-r', 'Llama SEA-LION v3.5 70B Reasoning', 'sealion', 131_072, '--R', 'reasoner', 'Reasons in Southeast Asian languages; no tool calls.', { apiModelId: 'aisingapore/Llama-SEA-LION-v3.5-70B-R' }],
  ['sonar', 'Perplexity Sonar', 'perplexity', 127_072, 'T--', 'flash', 'Quick answers from a web search.'],
  ['sonar-pro', 'Perplexity Sonar Pro', 'perplexity', 200_000, 'T--', 'pro', 'Thorough answers from a web search.'],
  ['sarvam-30b', 'Sarvam 30B', 'sarvam', 65_536, 'T-R', 'open', 'The smaller Sarvam model, for Indian languages.'],
  ['sarvam-105b', 'Sarvam 105B', 'sarvam', 131_072, 'T-R', 'pro', 'The larger Sarvam model, for Indian languages.'],
  ['mercury-2', 'Mercury 2', 'inception', 128_000, 'T-R', 'pro', 'Quick diffusion model that reasons.', capped(8_192)],
  ['deepseek-v4-flash-vision-exp', 'DeepSeek V4 Flash Vision (exp)', 'deepseek', 1_000_000, 'TV-', 'flash', 'Experimental V4 Flash that reads images.', capped(16_384)],
  ['gemini-3.7-flash', 'Gemini 3.7 Flash', 'google', 1_048_576, 'TV-', 'flash', 'Quick Gemini model with a long context.'],
  ['gemini-3.6-flash', 'Gemini 3.6 Flash', 'google', 1_048_576, 'TV-', 'flash', 'The previous Gemini Flash.'],
  ['gemini-3.5-flash-lite', 'Gemini 3.5 Flash-Lite', 'google', 1_048_576, 'TV-', 'flash', 'The lightest Gemini model.'],
  ['qwen3.8-max', 'Qwen3.8 Max', 'dashscope', 1_000_000, 'TV-', 'pro', 'The strongest Qwen model; reads images.'],
  ['glm-5.3', 'GLM 5.3', 'zhipu', 1_000_000, 'T-R', 'pro', 'Reasoning GLM model for long tasks.', capped(16_384)],
  ['claude-opus-5', 'Claude Opus 5', 'anthropic', 1_000_000, 'TV-', 'pro', 'Claude for hard coding and analysis.'],
  ['claude-fable-5', 'Claude Fable 5', 'anthropic', 1_000_000, 'TV-', 'pro', 'Claude for the most demanding tasks.'],
  ['grok-4.6', 'Grok 4.6', 'xai', 500_000, 'TV-', 'pro', 'The strongest Grok model.'],
  ['minimax-m3', 'MiniMax M3', 'minimax', 1_000_000, 'TVR', 'pro', 'Reasoning MiniMax model; reads images.', { apiModelId: 'MiniMax-M3', ...capped(16_384) }],
  ['muse-spark-1.2', 'Muse Spark 1.2', 'meta', 1_048_576, 'TVR', 'pro', 'Reasoning Muse model; reads images.', capped(16_384)],
  ['muse-spark-1.1', 'Muse Spark 1.1', 'meta', 1_048_576, 'TVR', 'flash', 'The previous Muse Spark.', capped(16_384)],
];

/** The built-in models, in the order of the model picker. */
export const MODEL_CATALOG: readonly ModelDescriptor[] = ROWS.map(
  ([id, name, provider, contextWindow, abilities, tier, description, more]) => ({
    id,
    name,
    provider,
    apiModelId: id,
    contextWindow,
    supportsTools: abilities.includes('T'),
    supportsVision: abilities.includes('V'),
    ...(abilities.includes('R') && { isReasoner: true }),
    tier,
    description,
    ...more,
  }),
);

/** Ids that stored tasks and settings may still hold, each with the catalog id that replaces it. */
export const RETIRED_MODEL_MAP: ReadonlyMap<string, string> = new Map([
  ['deepseek-chat', 'deepseek-v4-flash'],
  ['deepseek-reasoner', 'deepseek-v4-pro'],
  ['deepseek-v3', 'deepseek-v4-flash'],
  ['deepseek-r1', 'deepseek-v4-pro'],
  ['kimi-k2-thinking', 'kimi-k3'],
  ['gemma-4-31b-it-free', 'gemma-4-31b-it-google'],
  ['gemma-4-31b-it', 'gemma-4-31b-it-google'],
  ['gemma-4-26b-a4b-it-free', 'gemma-4-26b-a4b-it-google'],
  ['gemma-4-26b-a4b-it', 'gemma-4-26b-a4b-it-google'],
  ['or-claude-sonnet-5', 'claude-sonnet-5'],
  ['or-gpt-5.6-terra', 'gpt-5.6-terra'],
  ['or-grok-4.5', 'grok-4.5'],
  ['or-kimi-k2.5', 'kimi-k2.5'],
]);
