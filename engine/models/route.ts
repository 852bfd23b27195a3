/** One way to a model, as a turn goes it: whom to ask, in which language, and what the model can do. */

/** How a service wants to be spoken to. */
export type Format = 'responses' | 'messages' | 'chat' | 'google'

export interface ModelRoute {
  /** The provider's kind, and the very entry of it: several can have the same kind. */
  readonly provider: string
  readonly routeId: string
  readonly format: Format
  /** Where the format's paths begin. A key goes to this address and no other. */
  readonly address: string
  /** Null where none is needed. Read whenever it counts, because it can be replaced at any time. */
  key(): Promise<string | null>
  readonly model: string
  readonly facts: ModelFacts
  /** A server of the person's own: it costs nothing, and may be silent for longer. */
  readonly own: boolean
}

/** What isn't known is missing, and is never guessed. */
export interface ModelFacts {
  name?: string
  /** All that fits into one request with its answer, in tokens. */
  contextTokens?: number
  outputTokens?: number
  /** How hard it can be told to think, weakest first ('off': not at all); empty where it can't be told. */
  efforts: readonly string[]
  readsImages?: boolean
  callsTools?: boolean
  price?: Price
}

/** In US dollars for a million tokens. */
export interface Rates {
  input: number
  output: number
  cacheRead?: number
  cacheWrite?: number
}

export interface Price extends Rates {
  /** A request with more input than this costs so instead, all of it. The longest comes last. */
  above?: readonly (Rates & { tokens: number })[]
  /** 'bundled': from the list that came with this program, so it may be out of date. */
  source: 'provider' | 'bundled' | 'settings'
}

/** What a conversation asks for. What it leaves open is as the person has it set. */
export interface Wanted {
  provider?: string | null
  routeId?: string | null
  model?: string | null
  /** The agent program that works in that conversation. */
  program?: object | null
}

/** Why there is no way, in words for the person. */
export interface NoRoute {
  readonly refusal: string
}

/** All providers as they are now, read anew whenever somebody asks. */
export interface Catalog {
  /** 'guide' is the plain agent of this program, 'program' an agent from outside: neither is asked by `routeTo`. */
  mindFor(wanted: Wanted): Promise<'model' | 'guide' | 'program' | 'none'>
  routeTo(wanted: Wanted): Promise<ModelRoute | NoRoute>
  /** The cheapest model of the same provider that is good enough for small things; where none is known, the same one. */
  smallOf(route: ModelRoute): ModelRoute
  /** The provider has refused the key, or taken it again: lists show that, and the person is asked for another one. */
  noteCheck(
    route: Pick<ModelRoute, 'provider' | 'routeId'>,
    failure: { category: string; message: string } | null,
  ): void
}
