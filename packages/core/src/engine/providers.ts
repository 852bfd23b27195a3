/** Who can think for the Engine: model providers, their models, and the keys they want. */
import {
  anything,
  countOrNone,
  flagOrNone,
  flagOrNull,
  lenient,
  orNull,
  record,
  someWords,
  words,
  wordsOrEmpty,
  wordsOrNone,
  wordsOrNull,
} from '#core/records/open.ts'
import { late, z } from '#core/schema.ts'
import type { Lines } from './line.ts'
import { ModelPage, ModelRefresh, PublicCatalogStatus } from './models.ts'

/** The kind of the Engine's own plain agent: it needs no model, and shows people around who have none yet. */
export const GUIDE = 'ridavuz'

export const EngineProvider = record(() => ({
  /** Its kind; several entries can have the same. */
  id: someWords,
  /** Names this very entry. */
  model_provider_id: wordsOrNull,
  display_name: wordsOrEmpty,
  default_model: wordsOrNull,
  has_model_catalog: flagOrNull,
  /** 'configured', 'local', 'no_auth', 'missing', 'login_required', 'legacy' … */
  credentialState: wordsOrNull,
  credentialSource: wordsOrNull,
  /** 'session': there is no keyring, so the key ends with the Engine. */
  credentialScope: wordsOrNull,
  credentialWritable: flagOrNull,
  credentialWritableReason: wordsOrNull,
  /** It can be connected by signing in. */
  browserConnect: flagOrNull,
  lastCheck: orNull(record(() => ({ ok: z.boolean(), category: wordsOrNull, message: wordsOrNull }))),
  billingRoutes: orNull(lenient(record(() => ({ id: someWords, selected: z.boolean() })))),
}))
export type EngineProvider = z.infer<typeof EngineProvider>

export const ProviderList = record(() => ({
  current: wordsOrNull,
  current_provider_id: wordsOrNull,
  providers: lenient(EngineProvider).default([]),
  public_catalog: orNull(PublicCatalogStatus),
}))

/** The same for who must know all of them: a wrong provider fails the list, which would look whole without it. */
export const WholeProviderList = record(() => ({
  current: wordsOrNone,
  current_provider_id: wordsOrNone,
  providers: z.array(
    record(() => ({
      id: someWords,
      model_provider_id: wordsOrNone,
      display_name: wordsOrNone,
      default_model: wordsOrNone,
      has_model_catalog: flagOrNone,
      credentialState: wordsOrNone,
      credentialWritable: flagOrNull,
      credentialSource: wordsOrNull,
    })),
  ),
  public_catalog: orNull(PublicCatalogStatus),
  catalog_revision: wordsOrNull,
}))
export type WholeProviderList = z.infer<typeof WholeProviderList>

/** Which of several entries of a kind is meant. */
const entry = { model_provider_id: wordsOrNone }

export const providerLines = {
  'GET /v1/providers': { answer: ProviderList },
  /** `filter` is a part of the id or the name. With `published`, one that has no key yet has the models that it is known for. */
  'GET /v1/providers/{kind}/models': {
    query: { limit: countOrNone, ...entry, cursor: wordsOrNone, filter: wordsOrNone, published: flagOrNone },
    answer: ModelPage,
  },
  /** Asks the provider, and with `force_catalog` for the public list too. */
  'POST /v1/providers/{kind}/models/refresh': { query: { ...entry, force_catalog: flagOrNone }, answer: ModelRefresh },
} satisfies Lines

const ProviderKey = record(() => ({ key: words, billing_route: words.optional() }))

/** Connecting a provider, and working with another one from now on. */
export const connectLines = {
  'POST /v1/providers/{kind}/key/check': { query: entry, body: ProviderKey, answer: anything },
  'PUT /v1/providers/{kind}/key': {
    query: entry,
    /** A key that can't be kept for good can be kept until the Engine ends. */
    body: late(() => ProviderKey.extend({ scope: z.enum(['durable', 'session']) })),
    answer: anything,
  },
  'DELETE /v1/providers/{kind}/key': { query: entry, answer: anything },
  'POST /v1/providers/{kind}/switch': {
    body: record(() => ({ model: words.optional(), model_provider_id: words.optional() })),
    answer: anything,
  },
} satisfies Lines
