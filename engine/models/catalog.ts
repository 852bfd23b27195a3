/** All providers of models as they are now: who they are, which key they have, which models, and who of them thinks. */
import { createHash } from 'node:crypto'
import { type Clock, pause } from '#core/clock.ts'
import { version } from '#core/version.ts'
import type { SettingsFile } from '#engine/settings/file.ts'
import type { Store } from '#engine/store/store.ts'
import { createBook, type ProviderNotes, type Trouble } from './book.ts'
import { type Chosen, createChoice } from './choice.ts'
import { type DatedFacts, factsOf, type KnownModel, recommendedOf } from './facts.ts'
import type { Keys } from './keys.ts'
import { askForModels, isTalker, type ListAnswer } from './lists.ts'
import { readPublished } from './published.ts'
import { isHere, isListening, type ProviderEntry, providersIn } from './providers.ts'
import type { Catalog, ModelRoute, NoRoute, Wanted } from './route.ts'

export interface CatalogNeeds {
  clock: Clock
  store: Pick<Store, 'read' | 'write'>
  keys: Keys
  file: Pick<SettingsFile, 'read'>
  /** Where it is kept who thinks. */
  choice: string
  /** The plain agent of this program. It thinks where the person has chosen it, or named it in their settings file. */
  guide: { id: string; models: readonly { id: string }[] }
  log(line: string): void
}

export interface Connection extends ProviderEntry, ProviderNotes {
  /** How its key is kept; null when it has none. */
  key: 'durable' | 'session' | null
  /** It could be asked something: it has its key, or needs none. */
  connected: boolean
  /** Another one as soon as requests go elsewhere. A new key changes nothing. */
  binding: string
}

export interface CatalogModel {
  id: string
  facts: DatedFacts
}

export type FullCatalog = ReturnType<typeof createCatalog>

/** For a server on this computer. A port where nobody listens refuses at once. */
const hereMs = 400
const lookAgainMs = 10_000
/** So long somebody's message waits for the list of models, which is there from then on. */
const listMs = 3000
/** A key that was just tried isn't tried again before it is kept. */
const freshMs = 300_000

export function createCatalog({ clock, store, keys, file, choice: choicePath, guide, log }: CatalogNeeds) {
  const book = createBook(store)
  const choice = createChoice(choicePath, file.read)
  const asking = new Map<string, { answer: Promise<ListAnswer>; isQuick: boolean }>()
  let tried: { id: string; address: string; key: string; answer: ListAnswer } | null = null
  /** The key that was last read for each way to a model. */
  const shown = new WeakMap<object, string | null>()
  let lookedAt = Number.NEGATIVE_INFINITY
  let looking: Promise<unknown> = Promise.resolve()

  const entries = () => providersIn(file.read())
  const find = (id: string) => entries().find((entry) => entry.id === id)

  function connect(entries: readonly ProviderEntry[]): Connection[] {
    const notesOf = book.notes()
    return entries.map((entry) => {
      const key = entry.own ? null : keys.scope(entry)
      const binding = createHash('sha256').update(`${entry.id}\n${entry.address}`).digest('hex').slice(0, 32)
      return { ...entry, ...notesOf(entry), key, connected: entry.own || key !== null, binding }
    })
  }
  const connection = (id: string) => connect(entries().filter((one) => one.id === id))[0]

  /** Asks the provider, and notes what it tells. Whoever comes meanwhile gets the same answer. */
  function ask(entry: ProviderEntry, patienceMs?: number): Promise<ListAnswer> {
    const name = `${entry.id}\n${entry.address}`
    const underWay = asking.get(name)
    // A quick look gives up sooner than whoever needs the list.
    if (underWay?.isQuick && !patienceMs)
      return underWay.answer.then((told) => (told.kind === 'away' ? ask(entry) : told))
    if (underWay) return underWay.answer
    const answer = read(entry, patienceMs).finally(() => asking.delete(name))
    asking.set(name, { answer, isQuick: patienceMs !== undefined })
    return answer
  }

  async function read(entry: ProviderEntry, patienceMs?: number) {
    const key = entry.own ? null : await keys.read(entry)
    const answer = await askForModels(listing(entry), key, { clock, ...(patienceMs && { patienceMs }) })
    await note(entry, answer)
    if (key && answer.kind === 'refused') {
      const message = `${entry.name} doesn’t take the key any more.`
      await noteCall(entry, { category: 'authentication', message }, key)
    }
    return answer
  }

  const listing = ({ format, address, known }: ProviderEntry) => ({
    format,
    address,
    ...(known?.keyCheck && { keyCheck: known.keyCheck }),
  })

  async function note(entry: ProviderEntry, answer: ListAnswer) {
    if (answer.kind !== 'read' && answer.kind !== 'none') return book.noteAway(entry, answer.kind === 'away')
    const told = answer.kind === 'read' ? answer.models : null
    const listed = createHash('sha256')
      .update(JSON.stringify([version, entry.own, told]))
      .digest('base64')
    // Looking now and then must not write each time.
    if (connect([entry])[0]!.listed === listed) return book.noteAway(entry, false)
    const models = await withPublished(entry, told)
    const recommended = entry.own ? null : recommendedOf(models, entry.known?.recommended)
    await book.keepModels(entry, models, { listed, recommended })
  }

  /** Without a list of its own, a provider has the models that were published. */
  async function withPublished({ known, own }: ProviderEntry, told: readonly KnownModel[] | null) {
    if (own || !known?.published) return told ?? []
    try {
      const published = await readPublished(
        known.published,
        told?.map(({ id }) => id),
      )
      const models = told ?? [...published.keys()].map((id) => ({ id }))
      return models.map((model) => ({ ...model, published: published.get(model.id) ?? {} }))
    } catch (error) {
      log(`What was published about the models of ${known.name} can’t be read: ${String(error)}`)
      return told ?? []
    }
  }

  /** Whether the servers on this computer run. */
  async function lookAround() {
    const isFirst = lookedAt === Number.NEGATIVE_INFINITY
    if (clock.elapsed() - lookedAt >= lookAgainMs) {
      lookedAt = clock.elapsed()
      const here = entries().filter((entry) => entry.own && isHere(entry))
      looking = Promise.all(here.map(lookAt)).catch((error) =>
        log(`The model servers of this computer can’t be noted: ${String(error)}`),
      )
    }
    // The first to ask is a page that has just begun, and wants to be quick.
    if (!isFirst) await Promise.race([looking, pause(clock, hereMs + 100)])
  }

  const lookAt = async (entry: ProviderEntry) =>
    (await isListening(entry)) ? ask(entry, hereMs) : book.noteAway(entry, true)

  async function models(entry: ProviderEntry): Promise<CatalogModel[]> {
    let listed = book.models(entry)
    if (!listed && (entry.own || keys.scope(entry))) {
      await ask(entry)
      listed = book.models(entry)
    }
    return (listed ?? []).map((model) => ({ id: model.id, facts: factsOf(entry, model) }))
  }

  function chosenFor({ provider, routeId, model }: Wanted): Chosen | null {
    const current = choice.current()
    const named = routeId || provider || current?.provider
    return named ? { provider: named, model: model || (current?.provider === named ? current.model : null) } : null
  }

  const refusal = (words: string): NoRoute => ({ refusal: words })

  function routeOf(entry: ProviderEntry, model: KnownModel): ModelRoute {
    const { id, format, address, own } = entry
    const route: ModelRoute = {
      provider: id,
      routeId: id,
      format,
      address,
      async key() {
        const key = own ? null : await keys.read(entry)
        shown.set(route, key)
        return key
      },
      model: model.id,
      facts: factsOf(entry, model),
      own,
    }
    return route
  }

  const catalog: Catalog = {
    async mindFor(wanted) {
      if (wanted.program) return 'program'
      const chosen = chosenFor(wanted)
      if (!chosen) return 'none'
      return chosen.provider === guide.id ? 'guide' : 'model'
    },

    async routeTo(wanted): Promise<ModelRoute | NoRoute> {
      const chosen = chosenFor(wanted)
      if (!chosen) return refusal('No model is connected yet. Connect one, then say it again.')
      let found = connection(chosen.provider)
      if (!found) return refusal(`“${chosen.provider}” is no longer among the model providers. Choose another model.`)
      // Pages know these words, and offer to put in a key.
      if (!found.connected) return refusal(`Authentication failed: there is no key for ${found.name}.`)
      // No page has asked yet: how much a model takes stands there.
      if (!book.models(found)) {
        await Promise.race([ask(found).catch(() => {}), pause(clock, listMs)])
        found = connection(chosen.provider) ?? found
      }
      const model = chosen.model ?? found.recommended
      if (!model) return refusal(`No model of ${found.name} is chosen yet. Choose one, then say it again.`)
      return routeOf(found, book.models(found)?.find((one) => one.id === model) ?? { id: model })
    },

    smallOf(route) {
      const entry = find(route.routeId)
      const small = entry?.known?.small
      const priceOf = ({ facts }: ModelRoute) => (facts.price ? facts.price.input + facts.price.output : Infinity)
      const fitting = (small && book.models(entry)?.filter(({ id }) => small.test(id))) || []
      const routes = fitting.map((model) => routeOf(entry!, model))
      return [route, ...routes].reduce((best, one) => (priceOf(one) < priceOf(best) ? one : best))
    },

    noteCheck(route, failure) {
      const entry = find(route.routeId)
      if (!entry) return
      noteCall(entry, failure, shown.get(route)).catch((error) =>
        log(`A call of ${entry.id} isn’t noted: ${String(error)}`),
      )
    },
  }

  /** `used` is the key that the provider was shown. Once there is another one, that says nothing any more. */
  async function noteCall(entry: ProviderEntry, failure: Trouble | null, used: string | null | undefined) {
    if (failure?.category === 'unreachable' && entry.own) return book.noteAway(entry, true)
    const key = entry.own ? null : await keys.read(entry)
    if (used !== undefined && used !== key) return
    const message = failure && key ? failure.message.replaceAll(key, '…') : failure?.message
    await book.noteTrouble(entry, failure && { category: failure.category, message: message!.slice(0, 1000) })
    if (!failure) await book.noteAway(entry, false)
    // Only this Engine knows it, and it is of no more use: whoever asks hears that one is missing.
    if (failure?.category === 'authentication' && keys.scope(entry) === 'session') keys.forget(entry)
  }

  return {
    ...catalog,
    current: choice.current,
    /** Whom conversations get that name nobody, and whether they could be asked. */
    thinking(): { provider: string | null; model: string | null; available: boolean } {
      const chosen = choice.current()
      if (!chosen) return { provider: null, model: null, available: false }
      const { provider } = chosen
      if (provider === guide.id)
        return { provider, model: chosen.model ?? guide.models[0]?.id ?? null, available: true }
      const found = connection(provider)
      const model = chosen.model ?? found?.recommended ?? null
      return { provider, model, available: model !== null && (found?.connected ?? false) }
    },
    /** Throws when it can't be kept. */
    choose: choice.choose,
    /** What a conversation keeps that names no model. Null where none thinks: it may get one later. */
    forNewThreads(): { model: string; model_provider: string } | null {
      const chosen = choice.current()
      if (!chosen || chosen.provider === guide.id) return null
      const model = chosen.model ?? connection(chosen.provider)?.recommended
      return model ? { model, model_provider: chosen.provider } : null
    },
    /** On what a conversation runs that is set like this; null where no provider is asked. */
    askedBy(thread: { [name in 'model' | 'model_provider' | 'model_provider_id']?: string | null | undefined }) {
      const { model = null, model_provider = null, model_provider_id = null } = thread
      const chosen = chosenFor({ model, provider: model_provider, routeId: model_provider_id })
      const provider = chosen && connection(chosen.provider)
      return provider ? { provider, model: chosen.model ?? provider.recommended } : null
    },
    connections: () => connect(entries()),
    connection,
    lookAround,
    models,
    /** Those that a provider is known for, where nobody has a key to ask it with. */
    async published(entry: ProviderEntry): Promise<CatalogModel[]> {
      const all = await withPublished(entry, null)
      return all.filter(({ id }) => isTalker(id)).map((model) => ({ id: model.id, facts: factsOf(entry, model) }))
    },
    /** Reads the list anew. */
    refresh: ask,

    /** Tries a key out before anybody keeps it. */
    async tryKey(entry: ProviderEntry, key: string): Promise<ListAnswer['kind']> {
      const { id, address } = entry
      const known = tried?.id === id && tried.address === address && tried.key === key ? tried.answer.kind : 'away'
      if (known !== 'away') return known
      const now = { id, address, key, answer: await askForModels(listing(entry), key, { clock }) }
      tried = now
      // Whoever has closed the dialog leaves no key behind.
      clock.after(freshMs, () => {
        if (tried === now) tried = null
      })
      return now.answer.kind
    },
    /** Rejects when a key can't be kept for good. */
    async keepKey(entry: ProviderEntry, key: string, scope: 'durable' | 'session') {
      await keys.keep(entry, key, scope)
      await book.noteTrouble(entry, null)
      // So that everybody who hears of the key finds its models.
      if (tried?.key === key && tried.id === entry.id) await note(entry, tried.answer)
      tried = null
    },
    async forgetKey(entry: ProviderEntry) {
      keys.forget(entry)
      await book.noteTrouble(entry, null)
    },
  }
}
