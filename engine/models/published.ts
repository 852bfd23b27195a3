/**
 * What was published about models when this program was made: what they cost and how much fits. The package knows it for
 * thousands and takes its time and memory to read, so a thread of its own does that, and is gone afterwards.
 */
import { createRequire } from 'node:module'
import { Worker } from 'node:worker_threads'
import { isRecord } from '#core/records/open.ts'
import type { Price, Rates } from './route.ts'

export interface Published {
  name?: string
  contextTokens?: number
  price?: Omit<Price, 'source'>
}

interface Found {
  id: string
  name?: string
  context?: number
  prices?: Record<string, unknown>
}

/** Plain text, because it has to run the same way from sources and from a bundle. */
const helper = `
const { parentPort, workerData } = require('node:worker_threads')
const { library, providerId, models } = workerData
const { calcPrice, findProvider } = require(library)
const ids = models ?? findProvider({ providerId }).models.map(({ id }) => id)
const find = (id) => calcPrice({ input_tokens: 1, output_tokens: 1 }, id, { providerId })
parentPort.postMessage(
  ids.map((id) => {
    const { model, model_price: prices } = find(id) ?? {}
    return { id, ...(model && { name: model.name, context: model.context_window, prices }) }
  }),
)
`

/** `provider` as the package names it. Without `models`, all that it knows of there. */
export async function readPublished(provider: string, models?: readonly string[]): Promise<Map<string, Published>> {
  const library = createRequire(import.meta.url).resolve('@pydantic/genai-prices')
  const worker = new Worker(helper, { eval: true, workerData: { library, providerId: provider, models } })
  worker.unref()
  const found = await new Promise<Found[]>((done, failed) => {
    worker.on('message', done).on('error', failed)
    worker.on('exit', () => failed(new Error('It has ended without an answer.')))
  })
  return new Map(found.map((one) => [one.id, published(one)]))
}

function published({ name, context, prices }: Found): Published {
  const price = prices && priceOf(prices)
  return { ...(name && { name }), ...(context && { contextTokens: context }), ...(price && { price }) }
}

/** A rate is a number, or one that changes with the length of the question. */
function priceOf(prices: Record<string, unknown>): Published['price'] | null {
  const tiersOf = (name: string) => {
    const rate = prices[name]
    return isRecord(rate) && Array.isArray(rate.tiers) ? (rate.tiers as { start: number; price: number }[]) : []
  }
  const rateAt = (name: string, tokens: number) => {
    const rate = prices[name]
    const base = isRecord(rate) ? rate.base : rate
    const tier = tiersOf(name).findLast(({ start }) => start <= tokens)?.price
    return tier ?? (typeof base === 'number' ? base : undefined)
  }
  function ratesAt(tokens: number): Rates | null {
    const [input, output] = [rateAt('input_mtok', tokens), rateAt('output_mtok', tokens)]
    const [cacheRead, cacheWrite] = [rateAt('cache_read_mtok', tokens), rateAt('cache_write_mtok', tokens)]
    if (input === undefined || output === undefined) return null
    return {
      input,
      output,
      ...(cacheRead !== undefined && { cacheRead }),
      ...(cacheWrite !== undefined && { cacheWrite }),
    }
  }
  const usual = ratesAt(0)
  const steps = [...new Set(['input_mtok', 'output_mtok'].flatMap(tiersOf).map(({ start }) => start))]
  const above = steps
    .sort((a, b) => a - b)
    .flatMap((tokens) => {
      const rates = ratesAt(tokens)
      return rates ? { tokens, ...rates } : []
    })
  return usual && { ...usual, ...(above.length && { above }) }
}
