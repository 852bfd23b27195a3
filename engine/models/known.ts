/**
 * Providers that everybody can have, with the address that a published package states for each. Who isn't here can stand
 * in the person's settings file.
 */
import type { Format } from './route.ts'

export interface KnownProvider {
  readonly id: string
  readonly name: string
  readonly format: Format
  readonly address: string
  /** A server that people run on their own computer: it needs no key and costs nothing. */
  readonly own?: true
  /** Where only a valid key gets an answer, if the list of models is open to everybody. */
  readonly keyCheck?: string
  /** What a person who chooses nothing gets: the newest of these. */
  readonly recommended?: RegExp
  /** These do for small things. */
  readonly small?: RegExp
  /** Under which name prices of its models are published. */
  readonly published?: string
  /** Its model that turns speech into words. */
  readonly hears?: string
  /** Its model that reads aloud, and the voices that it has for it. */
  readonly speaks?: { readonly model: string; readonly voices: readonly string[] }
}

export const knownProviders: readonly KnownProvider[] = [
  {
    id: 'openai',
    name: 'OpenAI',
    format: 'responses',
    address: 'https://api.openai.com/v1',
    recommended: /^gpt-[\d.]+(-sol)?$/,
    small: /^gpt-[\d.]+-(nano|mini|luna)$/,
    published: 'openai',
    hears: 'gpt-4o-mini-transcribe',
    speaks: {
      model: 'gpt-4o-mini-tts',
      voices: ['alloy', 'ash', 'ballad', 'coral', 'echo', 'fable', 'nova', 'onyx', 'sage', 'shimmer', 'verse'],
    },
  },
  {
    id: 'anthropic',
    name: 'Anthropic',
    format: 'messages',
    address: 'https://api.anthropic.com/v1',
    recommended: /^claude-sonnet-[\d-]+$/,
    small: /^claude-haiku-[\d-]+$/,
    published: 'anthropic',
  },
  {
    id: 'google',
    name: 'Google Gemini',
    format: 'google',
    address: 'https://generativelanguage.googleapis.com/v1beta',
    recommended: /^gemini-[\d.]+-(flash|pro)$/,
    small: /^gemini-[\d.]+-flash(-lite)?$/,
    published: 'google',
  },
  {
    id: 'openrouter',
    name: 'OpenRouter',
    format: 'chat',
    address: 'https://openrouter.ai/api/v1',
    keyCheck: 'key',
    published: 'openrouter',
  },
  {
    id: 'xai',
    name: 'xAI',
    format: 'chat',
    address: 'https://api.x.ai/v1',
    recommended: /^grok-[\d.]+$/,
    small: /^grok-[\d.-]+-fast-non-reasoning$/,
    published: 'x-ai',
  },
  {
    id: 'groq',
    name: 'Groq',
    format: 'chat',
    address: 'https://api.groq.com/openai/v1',
    published: 'groq',
    hears: 'whisper-large-v3-turbo',
  },
  {
    id: 'cerebras',
    name: 'Cerebras',
    format: 'chat',
    address: 'https://api.cerebras.ai/v1',
    published: 'cerebras',
  },
  {
    id: 'fireworks',
    name: 'Fireworks AI',
    format: 'chat',
    address: 'https://api.fireworks.ai/inference/v1',
    published: 'fireworks',
  },
  {
    id: 'huggingface',
    name: 'Hugging Face',
    format: 'chat',
    address: 'https://router.huggingface.co/v1',
  },
  {
    id: 'perplexity',
    name: 'Perplexity',
    format: 'chat',
    address: 'https://api.perplexity.ai',
    published: 'perplexity',
  },
  {
    id: 'nvidia',
    name: 'NVIDIA',
    format: 'chat',
    address: 'https://integrate.api.nvidia.com/v1',
  },
  {
    id: 'moonshot',
    name: 'Moonshot AI',
    format: 'chat',
    address: 'https://api.moonshot.ai/v1',
    published: 'moonshotai',
  },
  {
    id: 'zai',
    name: 'Z.AI',
    format: 'chat',
    address: 'https://api.z.ai/api/paas/v4',
    published: 'zai',
  },
  {
    id: 'zhipu',
    name: 'Zhipu AI',
    format: 'chat',
    address: 'https://open.bigmodel.cn/api/paas/v4',
    published: 'zhipuai',
  },
  {
    id: 'alibaba',
    name: 'Alibaba',
    format: 'chat',
    address: 'https://dashscope-intl.aliyuncs.com/compatible-mode/v1',
  },
  { id: 'ollama', name: 'Ollama', format: 'chat', address: 'http://127.0.0.1:11434/v1', own: true },
  { id: 'lmstudio', name: 'LM Studio', format: 'chat', address: 'http://127.0.0.1:1234/v1', own: true },
]
