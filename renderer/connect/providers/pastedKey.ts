/** Whose key it is that somebody has pasted: many makers begin theirs with letters of their own. */
import type { EngineProvider } from '#core/engine/providers.ts'
import { isKeyLocked, routeIdOf } from '#renderer/foundation/engine/providerRules.ts'

interface KeyForm {
  prefix: string
  providers: string[]
  /** Shorter texts only begin like a key. */
  length?: number
}

const leastLength = 16

/** The first that fits counts. */
const KEY_PREFIXES: KeyForm[] = [
  { prefix: 'sk-ant-', providers: ['anthropic'] },
  { prefix: 'sk-or-v1-', providers: ['openrouter'] },
  { prefix: 'sk-proj-', providers: ['openai'] },
  { prefix: 'sk-svcacct-', providers: ['openai'] },
  { prefix: 'AIza', providers: ['google', 'gemini'], length: 30 },
  { prefix: 'xai-', providers: ['xai'] },
  { prefix: 'gsk_', providers: ['groq'] },
  { prefix: 'csk-', providers: ['cerebras'] },
  { prefix: 'fw_', providers: ['fireworks'] },
  { prefix: 'hf_', providers: ['huggingface'] },
  { prefix: 'pplx-', providers: ['perplexity'] },
  { prefix: 'nvapi-', providers: ['nvidia'] },
]

export interface PastedKey {
  provider: EngineProvider
  key: string
}

export function matchPastedKey(text: string, providers: readonly EngineProvider[]): PastedKey | null {
  const key = text.trim()
  if (key.length < leastLength || /\s/.test(key)) return null
  const form = KEY_PREFIXES.find(({ prefix, length = leastLength }) => key.startsWith(prefix) && key.length >= length)
  const takers = providers.filter(
    (provider) => form?.providers.includes(provider.id.toLowerCase()) && !isKeyLocked(provider),
  )
  const provider = takers.find((one) => routeIdOf(one) === one.id) ?? takers[0]
  return provider ? { provider, key } : null
}
