/** From a route to the library that speaks its format, and what is asked for beside the conversation. */
import type { LanguageModelV3, LanguageModelV3CallOptions } from '@ai-sdk/provider'
import type { ModelFacts, ModelRoute } from '#engine/models/route.ts'
import type { Fetch } from './fetch.ts'
import type { Left } from './unwanted.ts'

/**
 * The libraries are loaded with the first turn. Address and key are always given: what is missing they would take from the
 * environment.
 */
export async function connect(
  { format, address: baseURL, model }: Pick<ModelRoute, 'format' | 'address' | 'model'>,
  key: string | null,
  fetch: Fetch,
): Promise<LanguageModelV3> {
  const settings = { baseURL, apiKey: key ?? 'none', fetch }
  switch (format) {
    case 'responses':
      return (await import('@ai-sdk/openai')).createOpenAI(settings).responses(model)
    case 'messages':
      return (await import('@ai-sdk/anthropic')).createAnthropic(settings).languageModel(model)
    case 'google':
      return (await import('@ai-sdk/google')).createGoogleGenerativeAI(settings).languageModel(model)
    case 'chat': {
      const { createOpenAICompatible } = await import('@ai-sdk/openai-compatible')
      return createOpenAICompatible({ ...settings, name: 'chat', includeUsage: true }).languageModel(model)
    }
  }
}

export interface Asked {
  /** How hard to think. Only a level that the model lists is sent. */
  effort: string | null
  thread: string
  /** How much the model can still take, question and answer together; undefined where nobody knows. */
  room: number | undefined
}

type Options = Pick<LanguageModelV3CallOptions, 'providerOptions' | 'maxOutputTokens'>

export function optionsFor({ format, facts, model }: ModelRoute, asked: Asked, left: Left): Options {
  const thinks = facts.efforts.length > 0 && !left.effort
  const level = thinks && facts.efforts.includes(asked.effort ?? '') ? asked.effort! : undefined
  const reasoningEffort = level === 'off' ? 'none' : level
  switch (format) {
    case 'responses':
      return {
        providerOptions: {
          openai: {
            store: false,
            promptCacheKey: asked.thread,
            // The library knows only some models by name.
            ...(thinks && { forceReasoning: true }),
            ...(thinks && !left.summary && { reasoningSummary: 'auto' }),
            ...(reasoningEffort && { reasoningEffort }),
          },
        },
      }
    case 'messages': {
      const isClaude = model.includes('claude')
      return {
        providerOptions: {
          // Only the maker's own service knows how to send unfinished calls, and nobody is shown them.
          anthropic: { ...(thinks && isClaude && thinking(facts.efforts, level)), toolStreaming: false },
        },
        maxOutputTokens: mostOutput(facts, asked.room, isClaude),
      }
    }
    case 'google':
      return {
        providerOptions: {
          google: thinks ? { thinkingConfig: { includeThoughts: true, ...(level && { thinkingLevel: level }) } } : {},
        },
      }
    case 'chat':
      return { providerOptions: { chat: reasoningEffort ? { reasoningEffort } : {} } }
  }
}

/** The newer ones decide themselves when to think, and tell about it if they are asked to. They also know "max". */
function thinking(efforts: readonly string[], level: string | undefined) {
  if (level === 'off') return { thinking: { type: 'disabled' } }
  return {
    ...(efforts.includes('max') && { thinking: { type: 'adaptive', display: 'summarized' } }),
    ...(level && { effort: level }),
  }
}

/**
 * Here callers have to say how long an answer may be, and a service refuses what wouldn't fit. The library knows that of
 * some models; of all others it asks for a few lines only.
 */
function mostOutput({ outputTokens }: ModelFacts, room: number | undefined, isKnown: boolean): number | undefined {
  const most = outputTokens ?? (isKnown ? undefined : 32_000)
  return room === undefined ? most : Math.max(1000, Math.min(most ?? room, room))
}
