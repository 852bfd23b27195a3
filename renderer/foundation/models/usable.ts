/** Which providers and models can be used, as far as the Engine knows. */
import type { ModelFacts, ModelRoute } from '#core/engine/models.ts'
import type { CatalogModel } from './records.ts'

/** It has what it needs: a key, a server of the person's own, or no need of either. */
export const USABLE_CREDENTIAL_STATES: readonly (string | null | undefined)[] = ['configured', 'local', 'no_auth']

const readyWords = ['ready', 'saved_unchecked', 'imported_token_unchecked', 'no_auth_unchecked', 'local_unchecked']

/** Nothing speaks against it, not even its last check. */
export const isRouteReady = ({ readiness }: ModelRoute): boolean =>
  typeof readiness === 'string' && readyWords.includes(readiness)

/** A check that failed once doesn't rule it out: the next one may pass. */
export const isModelUsable = ({ route, unavailable }: { route?: ModelRoute; unavailable?: boolean }): boolean =>
  !unavailable &&
  (!route || (route.evidence !== 'absent' && (typeof route.readiness === 'object' || isRouteReady(route))))

export const isDefaultModelUsable = (model: CatalogModel): boolean =>
  model.id === model.provider.defaultModel && isModelUsable(model)

const has = (list: readonly string[] | null | undefined, word: string) =>
  list?.some((one) => one.toLowerCase() === word) ?? false

/** It reads and writes text. Who doesn't say counts as one that does. */
export const isTextModel = (modalities: ModelFacts['modalities']): boolean =>
  [modalities?.input, modalities?.output].every((list) => !list?.length || has(list, 'text'))

/** It says of itself that it reads and writes text. */
export const isKnownTextModel = (modalities: ModelFacts['modalities']): boolean =>
  has(modalities?.input, 'text') && has(modalities?.output, 'text')
