/** What a person sees of a cart before they open it in the shop. */
import { type CartDraft, CartDraftsAnswer, CartOutput, cartAddress, isShopHost } from '#core/records/carts.ts'
import { parseJson, read } from '#core/records/open.ts'
import { getLocale } from '#renderer/foundation/texts/texts.ts'

/** Null when one of them is no cart of a shop below that domain. */
export function parseCartDrafts(body: unknown, shops: string): CartDraft[] | null {
  const drafts = read(CartDraftsAnswer, body)?.drafts ?? null
  return drafts?.every(({ proposal }) => !proposal || isShopHost(proposal.shop, shops)) ? drafts : null
}

export interface ReadyCart extends CartOutput {
  subtotal: string
}

/** Null unless it is what it says: its address opens exactly these items, and the sum is theirs. */
export function parseCartOutput({ status, output }: CartDraft, shops: string): ReadyCart | null {
  const cart = status === 'completed' && output ? read(CartOutput, parseJson(output)) : null
  if (!cart || !isShopHost(cart.merchant, shops) || cart.cartUrl !== cartAddress(cart.merchant, cart.lines)) return null
  const sum = cart.lines.reduce((all, { unitPriceMinor, quantity }) => all + unitPriceMinor * quantity, 0)
  return sum === cart.merchandiseSubtotalMinor ? { ...cart, subtotal: amount(sum, cart.currency) } : null
}

function amount(minor: number, currency: string): string {
  const format = new Intl.NumberFormat(getLocale(), { style: 'currency', currency, currencyDisplay: 'code' })
  return format.format(minor / 10 ** (format.resolvedOptions().maximumFractionDigits ?? 2))
}
