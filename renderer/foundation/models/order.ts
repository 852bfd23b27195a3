/** In which order providers, agent programs and models are offered. What isn't listed comes last. */

/** The home page offers these to who has none. */
export const PRIMARY_PROVIDERS = ['openai', 'google', 'anthropic', 'openrouter', 'brellum']

const PROVIDER_ORDER = [
  ...PRIMARY_PROVIDERS,
  ...['z-ai', 'zai', 'zhipu', 'moonshotai', 'moonshot', 'kimi', 'minimax', 'xai', 'ollama', 'lmstudio', 'openai-codex'],
]

const AGENT_ORDER = [
  'codex',
  'antigravity',
  'claude',
  'opencode',
  'copilot',
  'bmh',
  'grok',
  'kimi',
  'qwen-code',
  'muse',
]

/** Of the hundreds that one provider passes on: what works well with tools, and then what costs nothing. */
const AGGREGATOR_MODEL_ORDER = [
  'anthropic/claude-sonnet-4.5',
  'openai/gpt-5',
  'google/gemini-2.5-pro',
  'anthropic/claude-opus-4.1',
  'openai/gpt-5-codex',
  'anthropic/claude-haiku-4.5',
  'openai/gpt-5-mini',
  'google/gemini-2.5-flash',
  'z-ai/glm-4.6',
  'moonshotai/kimi-k2-0905',
  'qwen/qwen3-coder',
  'deepseek/deepseek-chat-v3.1',
  'qwen/qwen3-coder:free',
  'z-ai/glm-4.5-air:free',
  'deepseek/deepseek-chat-v3.1:free',
]

function placeIn(list: readonly string[], name: string) {
  const place = list.indexOf(name.toLowerCase())
  return place < 0 ? list.length : place
}

export const providerOrder = (kind: string): number => placeIn(PROVIDER_ORDER, kind === 'gemini' ? 'google' : kind)

export const agentOrder = (id: string): number => placeIn(AGENT_ORDER, id)

export const aggregatorModelOrder = (kind: string, modelId: string): number =>
  kind === 'openrouter' ? placeIn(AGGREGATOR_MODEL_ORDER, modelId) : AGGREGATOR_MODEL_ORDER.length
