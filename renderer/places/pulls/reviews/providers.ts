/** Whose models can review, and by which secret of the repository they are paid. */
export interface ReviewProvider {
  id: string
  secret: string
  defaultModel?: string
  /** Its models are named with the provider that they come from. */
  requiresProviderPrefix?: true
}

export const REVIEW_PROVIDERS: readonly ReviewProvider[] = [
  { id: 'brellum', secret: 'BRELLUM_API_KEY', defaultModel: 'brellum-chat' },
  { id: 'anthropic', secret: 'ANTHROPIC_API_KEY' },
  { id: 'openrouter', secret: 'OPENROUTER_API_KEY' },
  { id: 'orcarouter', secret: 'ORCAROUTER_API_KEY' },
  { id: 'zai', secret: 'ZAI_API_KEY' },
  { id: 'modelstudio-token-plan', secret: 'MODELSTUDIO_API_KEY' },
  { id: 'ridavuz', secret: 'RIDAVUZ_API_KEY', requiresProviderPrefix: true },
]

/** How its models are named. */
export const exampleModel = ({ defaultModel, requiresProviderPrefix }: ReviewProvider): string =>
  defaultModel ?? (requiresProviderPrefix ? 'brellum/brellum-chat' : 'claude-sonnet-4-5')

export type ModelProblem = 'model_required' | 'invalid_model' | 'ridavuz_model_format'

/** What stands in the workflow can't end its quotes. */
export function checkReviewModel(provider: ReviewProvider, typed: string): { model: string } | { error: ModelProblem } {
  const model = typed.trim() || provider.defaultModel || ''
  if (!model) return { error: 'model_required' }
  if (model.length > 200 || !/^[a-z0-9][\w./:@+-]*$/i.test(model)) return { error: 'invalid_model' }
  if (provider.requiresProviderPrefix && !/^[^/]+\/./.test(model)) return { error: 'ridavuz_model_format' }
  return { model }
}

/** The mention that asks for a review. */
export const isTriggerPhrase = (text: string): boolean => /^@[a-z0-9][a-z0-9-]{0,38}$/i.test(text)
