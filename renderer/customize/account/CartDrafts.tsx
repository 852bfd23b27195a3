/** Carts that the agent has put together. The person allows each, opens it in the shop, and pays there. */
import type { ReactNode } from 'react'
import type { HostApi } from '#core/bridge/hostApi.ts'
import type { CartDraft } from '#core/records/carts.ts'
import { DetailBlock } from '#renderer/customize/connectors/detail/DetailBlock.tsx'
import { formatDayTime } from '#renderer/foundation/texts/formats.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { useLocale } from '#renderer/foundation/texts/useLocale.tsx'
import { Button } from '#renderer/kit/button/Buttons.tsx'
import { StatusLine } from '#renderer/kit/styled/status/StatusLine.tsx'
import { parseCartOutput } from './carts.ts'
import styles from './dialog.module.css'
import { handsFocusToDialog } from './parts.tsx'
import { type CartDraftsNeeds, useCartDrafts } from './useCartDrafts.ts'

/**
 * Drafts in these states are listed wherever they stand. One in another state, such as 'denied',
 * is shown only while it is first in the list, so the latest answer stays visible without older
 * ones piling up beneath it.
 */
const shown = ['approval_required', 'approved', 'executing', 'completed']

/**
 * `drafts` has three cases: undefined shows the loading line, null shows the alert, and a list
 * shows its drafts or, when empty, a line that says so. `uncertain` adds the same alert below
 * drafts that remain on screen.
 */
export function CartDrafts(props: CartDraftsNeeds & { api: HostApi }): ReactNode {
  useLocale()
  const { drafts, uncertain, deciding, decide, fail } = useCartDrafts(props)
  // A failed opening is handed to the hook's `fail`, so the promise given to the button does not
  // reject.
  const open = (address: string) => props.api.openExternal(address).catch(fail)
  return (
    <DetailBlock title={translate('account_connectors.drafts')}>
      {drafts === undefined && <p role="status">{translate('composer.menu_loading')}</p>}
      {drafts?.length === 0 && <p>{translate('account_connectors.cart_empty')}</p>}
      {drafts
        ?.filter(({ status }, at) => at === 0 || shown.includes(status))
        .map((draft) => (
          <Draft key={draft.id} {...{ draft, deciding, decide, open }} shops={props.shops} />
        ))}
      {(drafts === null || uncertain) && (
        <p role="alert" className={styles.problem}>
          {translate('account_connectors.unconfirmed')}
        </p>
      )}
    </DetailBlock>
  )
}

interface DraftProps {
  draft: CartDraft
  shops: string
  deciding: boolean
  decide(draft: CartDraft, decision: 'approved' | 'denied'): unknown
  open(address: string): unknown
}

/**
 * The order of the cases matters: first the question, then a cart that can be read, and only then
 * the bare status. A 'completed' draft whose output gives no cart therefore ends at the blocked
 * line, not at an empty cart.
 */
function Draft({ draft, shops, deciding, decide, open }: DraftProps) {
  const { status, proposal } = draft
  const time = formatDayTime(draft.updatedAt)
  if (status === 'approval_required') {
    // Both answers are disabled together while one is being decided, so a draft can't be allowed
    // and denied at once. They stay focusable, which keeps the keyboard's place on the pressed
    // button.
    const answering = { ref: handsFocusToDialog, disabled: deciding, focusableWhenDisabled: true }
    // Without a proposal the list is empty and the allow button is left out: the person can only
    // deny what can't be shown. Proposed lines have their variant id put in as the title.
    return (
      <div className={styles.asks}>
        <header>
          <StatusLine state="needs-you" word={translate('approval.needs')} />
          {proposal && <code>{proposal.shop}</code>}
        </header>
        <Items items={(proposal?.lines ?? []).map((line) => ({ ...line, title: <code>{line.variantId}</code> }))} />
        <footer>
          <Button {...answering} variant="ghost" onClick={() => decide(draft, 'denied')}>
            {translate('approval.deny')}
          </Button>
          {proposal && (
            <Button {...answering} onClick={() => decide(draft, 'approved')}>
              {translate('approval.allow_once')}
            </Button>
          )}
        </footer>
      </div>
    )
  }
  // The proposal is no longer used from here on; merchant, lines, subtotal and address come from
  // the parsed output.
  const cart = parseCartOutput(draft, shops)
  if (cart) {
    return (
      <div className={styles.cart}>
        <header>
          <b>{cart.merchant}</b>
          <small>{time}</small>
        </header>
        <Items items={cart.lines} />
        <footer>
          <span>{translate('account_connectors.cart_subtotal', { amount: cart.subtotal })}</span>
          <Button onClick={() => open(cart.cartUrl)}>{translate('account_connectors.cart_open')}</Button>
        </footer>
      </div>
    )
  }
  if (status === 'denied') return <p>{translate('approval.denied', { time })}</p>
  // Only 'approved' and 'executing' count as under way. Everything else that gets here is shown as
  // blocked, including a state this code does not know.
  return status === 'approved' || status === 'executing' ? (
    <StatusLine state="running" word={translate('state.running')} />
  ) : (
    <StatusLine state="blocked" word={translate('state.blocked')} />
  )
}

/**
 * Takes any node as title, because the question passes an id set as code while the cart passes its
 * lines unchanged.
 */
const Items = ({ items }: { items: readonly { title: ReactNode; quantity: number }[] }) => (
  <ul>
    {items.map(({ title, quantity }, at) => (
      // biome-ignore lint/suspicious/noArrayIndexKey: two lines can be of the same thing, and none moves
      <li key={at}>
        <span>{title}</span>
        <span>× {quantity}</span>
      </li>
    ))}
  </ul>
)
