/**
 * Carts that agents propose. The person allows each one; only then is the shop asked what is in it, and only for what it
 * sells to everybody. Nobody is paid, and nothing is bought.
 */
import { createHash, randomUUID } from 'node:crypto'
import type { Clock } from '#core/clock.ts'
import { type CartDraft, type CartOutput, CartProposal, cartAddress, isShopHost } from '#core/records/carts.ts'
import { z } from '#core/schema.ts'
import type { Store } from '#platform/store/store.ts'

export interface CartsNeeds {
  store: Store
  clock: Clock
  /** The domain that the shops are below. */
  shops: string
  reach: typeof fetch
  log(line: string): void
}

export type Carts = ReturnType<typeof createCarts>

const most = 25
const patienceMs = 15_000

/** What a shop says of one thing. The price is in hundredths, also where the currency has none. */
const Sold = z.object({ name: z.string(), price: z.int().min(0) })
const About = z.object({ currency: z.string() })

export function createCarts({ store, clock, shops, reach, log }: CartsNeeds) {
  const now = () => new Date(clock.now()).toISOString()

  const save = (connection: string, draft: CartDraft) =>
    store.run(
      'insert into carts (id, connection, json) values (?, ?, ?) on conflict (id) do update set json = excluded.json',
      ...[draft.id, connection, JSON.stringify(draft)],
    )

  const load = (connection: string, id: string) => {
    const row = store.get<{ json: string }>('select json from carts where connection = ? and id = ?', connection, id)
    return row ? (JSON.parse(row.json) as CartDraft) : null
  }

  async function read<Schema extends z.ZodType>(address: string, schema: Schema): Promise<z.output<Schema>> {
    const answer = await reach(address, { redirect: 'error', signal: AbortSignal.timeout(patienceMs) })
    if (!answer.ok) throw new Error(`${address} answered ${answer.status}.`)
    return schema.parse(await answer.json())
  }

  async function fill({ shop, lines }: CartProposal): Promise<CartOutput> {
    const { currency } = await read(`https://${shop}/meta.json`, About)
    const digits = new Intl.NumberFormat('en', { style: 'currency', currency }).resolvedOptions().maximumFractionDigits!
    const sold = await Promise.all(
      lines.map(({ variantId }) => read(`https://${shop}/variants/${variantId.split('/').at(-1)}.js`, Sold)),
    )
    const found = lines.map((line, at) => ({
      ...line,
      title: sold[at]!.name.slice(0, 180),
      unitPriceMinor: Math.round((sold[at]!.price / 100) * 10 ** digits),
    }))
    const merchandiseSubtotalMinor = found.reduce((sum, one) => sum + one.unitPriceMinor * one.quantity, 0)
    return { merchant: shop, lines: found, currency, merchandiseSubtotalMinor, cartUrl: cartAddress(shop, lines) }
  }

  async function execute(connection: string, draft: CartDraft) {
    const end = await fill(draft.proposal!).then(
      (output) => ({ status: 'completed', output: JSON.stringify(output) }),
      (error) => {
        log(`A cart could not be prepared: ${error instanceof Error ? error.message : error}`)
        return { status: 'failed' }
      },
    )
    // The connection may be gone by now, with its carts.
    if (load(connection, draft.id)) save(connection, { ...draft, ...end, updatedAt: now() })
  }

  // Nobody goes on with those that the platform left when it ended.
  store.run(`update carts set json = json_set(json, '$.status', 'failed') where json ->> '$.status' = 'approved'`)

  return {
    /** The newest first. */
    of: (connection: string) =>
      store
        .all<{ json: string }>('select json from carts where connection = ? order by n desc limit ?', connection, most)
        .map(({ json }) => JSON.parse(json) as CartDraft),
    /** Null for what is no cart of such a shop. */
    propose(connection: string, proposed: unknown): CartDraft | null {
      const proposal = CartProposal.safeParse(proposed).data
      if (!proposal || !isShopHost(proposal.shop, shops)) return null
      const id = randomUUID()
      const digest = createHash('sha256')
        .update(JSON.stringify([id, proposal]))
        .digest('hex')
      const draft = { id, status: 'approval_required', digest, updatedAt: now(), proposal, output: null }
      save(connection, draft)
      return draft
    },
    /** Once, and only about what the person has seen. Answers whether it holds. */
    decide(connection: string, id: string, digest: unknown, decision: 'approved' | 'denied'): boolean {
      const draft = load(connection, id)
      if (draft?.status !== 'approval_required' || draft.digest !== digest) return false
      const decided = { ...draft, status: decision, updatedAt: now() }
      save(connection, decided)
      if (decision === 'approved') store.afterwards(() => void execute(connection, decided))
      return true
    },
  }
}
