/** Carts that an agent has put together in a shop. A person allows each, opens it in the shop, and pays there. */
import { late, z } from '#core/schema.ts'

/** `domain`: where the shops of one platform of commerce have their addresses. */
export const isShopHost = (host: string, domain: string): boolean =>
  host.endsWith(`.${domain}`) && /^(?!-)[a-z0-9-]{1,63}(?<!-)$/.test(host.slice(0, -domain.length - 1))

const line = {
  variantId: z.string().regex(/^gid:\/\/shopify\/ProductVariant\/[1-9]\d{0,19}$/),
  quantity: z.int().min(1).max(99),
}

export interface CartLine {
  variantId: string
  quantity: number
}

export const CartProposal = late(() =>
  z.object({
    shop: z.string(),
    lines: z.array(z.object(line)).min(1).max(20),
  }),
)
export type CartProposal = z.infer<typeof CartProposal>

export const CartDraft = late(() =>
  z.object({
    id: z.string().regex(/^[\w-]+$/),
    status: z.string(),
    /** Of what is proposed. A decision names it, so that it is about nothing else. */
    digest: z.string().regex(/^[0-9a-f]{64}$/),
    updatedAt: z.iso.datetime(),
    proposal: CartProposal.nullable(),
    /** JSON, once it is completed. */
    output: z.string().max(65_536).nullable(),
  }),
)
export type CartDraft = z.infer<typeof CartDraft>

export const CartDraftsAnswer = late(() => z.object({ drafts: z.array(CartDraft).max(25) }))

const minor = z.int().min(0)

/** Amounts are in the smallest unit of the currency. */
export const CartOutput = late(() =>
  z.object({
    merchant: z.string(),
    lines: z
      .array(z.object({ ...line, title: z.string().min(1).max(180), unitPriceMinor: minor }))
      .min(1)
      .max(20),
    currency: z.string().regex(/^[A-Z]{3}$/),
    merchandiseSubtotalMinor: minor,
    cartUrl: z.string(),
  }),
)
export type CartOutput = z.infer<typeof CartOutput>

/** Where a cart with these lines is opened. */
export const cartAddress = (shop: string, lines: readonly CartLine[]): string =>
  `https://${shop}/cart/${lines.map(({ variantId, quantity }) => `${variantId.split('/').at(-1)}:${quantity}`).join(',')}?storefront=true`
