/*
 * Draws an invitation from the store of an invite flow, which holds the view, the problem and the
 * action under way. The kind of the view picks the title, the lines, the creature and at most one
 * leading button. Account changes in the host state are handed to the flow and presses call its
 * methods; what comes of either returns through the store. A flow belongs to one token for its
 * whole life, so another token needs a new mount.
 */
import { type ReactNode, useEffect, useLayoutEffect, useState } from 'react'
import { useStore } from 'zustand'
import { EntryPage } from '#renderer/app/EntryPage.tsx'
import { Creature } from '#renderer/shell/slots.ts'
import { useApp, useHost } from '#renderer/foundation/state/contexts.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { useLocale } from '#renderer/foundation/texts/useLocale.tsx'
import { Button } from '#renderer/kit/button/Buttons.tsx'
import { Skeleton } from '#renderer/kit/layout/pieces/Skeleton.tsx'
import { Avatar } from '#renderer/kit/styled/avatar/Avatar.tsx'
import { classes } from '#renderer/kit/styled/classes.ts'
import { createInviteFlow, type InviteFlow, type InviteView, isBusy, shownProblem, shownView } from './inviteFlow.ts'
import styles from './InvitePage.module.css'

interface Props {
  token: string
  onDone(): void
}

/** An invitation to a shared conversation, for who followed its link. */
export const InvitePage = (props: Props): ReactNode => <Invitation key={props.token} {...props} />

function Invitation({ token, onDone }: Props) {
  useLocale()
  const api = useHost((host) => host.api)
  const refresh = useApp((app) => app.refresh)
  const open = useApp((app) => app.open)
  const signedIn = useHost(({ state }) => state.account.signedIn)
  const person = useHost(({ state }) => state.account.person)
  const id = person?.id ?? null
  // The initializer runs once per mount, so the flow keeps the first onDone, refresh and open it
  // was given. The key on the token is what gives a new invitation its own flow.
  const [flow] = useState(() => createInviteFlow({ api, token, app: { refresh, open }, onDone }, { signedIn, id }))
  // A layout effect, so the flow hears of another account before the browser paints, and what was
  // found for the former one isn't shown to the next. At mount the account is the same and nothing
  // happens.
  useLayoutEffect(() => flow.setAccount({ signedIn, id }), [flow, signedIn, id])
  // start returns its own end, which React runs as the cleanup: answers that come after the page
  // has gone are then ignored.
  useEffect(() => flow.start(), [flow])

  const state = useStore(flow.store)
  const view = shownView(state)
  const busy = isBusy(state)
  // Whoever doesn't want to join, or can't, or won't wait, needs a way out.
  const wayOut = (
    <Button variant="ghost" onClick={onDone}>
      {translate('web.go_home')}
    </Button>
  )
  // The focus key joins the token and the kind of view, so it changes with the view, but not when
  // only the problem or the busy state does.
  return (
    <main data-invite={view.kind} className={styles.page}>
      {view.kind === 'loading' ? (
        <Loading>{wayOut}</Loading>
      ) : (
        <EntryPage
          title={titleOf(view)}
          lines={linesOf(view, person?.name)}
          problem={shownProblem(state)}
          focusKey={`${token} ${view.kind}`}
          action={
            <>
              <Way view={view} busy={busy} flow={flow} />
              {wayOut}
            </>
          }
        >
          <InviteCreature kind={view.kind} />
          {'inviter' in view && view.inviter && <Avatar name={view.inviter} size={28} decorative />}
        </EntryPage>
      )}
    </main>
  )
}

/**
 * The way out comes in as children, so that a check that takes long still leaves a button to
 * press.
 */
const Loading = ({ children }: { children: ReactNode }) => (
  <section aria-busy className={styles.loading}>
    <Skeleton shape="circle" width={56} height={56} />
    <Skeleton shape="text" lines={3} width="100%" />
    <span role="status" className={classes.unseen}>
      {translate('composer.menu_loading')}
    </span>
    {children}
  </section>
)

/**
 * Used, expired and revoked share the hollow creature. A loading view would get it too, but the
 * page draws the skeleton instead and never comes here with one.
 */
function InviteCreature({ kind }: Pick<InviteView, 'kind'>) {
  if (kind === 'open') return <Creature size={112} morphing interactive />
  if (kind === 'wrong_account') return <Creature size={88} />
  return kind === 'not_found' || kind === 'unavailable' ? null : <Creature size={88} hollow />
}

function titleOf(view: InviteView): string {
  switch (view.kind) {
    case 'open':
      // The flow gives an empty inviter when the platform names nobody; that takes the unnamed
      // text here and ask_sender in the lines below.
      return view.inviter ? translate('invite.invited_you', { name: view.inviter }) : translate('invite.unnamed')
    case 'used':
      return translate('invite.used_full')
    case 'expired':
    case 'revoked':
      return translate('invite.expired_full')
    case 'wrong_account':
      return translate('invite.wrong_account_full')
    case 'not_found':
      return translate('invite.not_found')
    default:
      return translate('invite.check_failed')
  }
}

function linesOf(view: InviteView, name: string | undefined): string[] {
  switch (view.kind) {
    case 'open':
      return [translate('invite.nothing_to_set_up')]
    case 'used':
    case 'expired':
    case 'revoked':
      return [view.inviter ? translate('invite.ask_new', { name: view.inviter }) : translate('invite.ask_sender')]
    case 'wrong_account':
      // A person without a name gives no line at all, rather than a sentence with a gap in it.
      return name ? [translate('invite.signed_in_as', { name })] : []
    default:
      return []
  }
}

/** The one step that leads on, where there is one. */
function Way({ view, busy, flow }: { view: InviteView; busy: boolean; flow: InviteFlow }) {
  // Each entry pairs the text of the button with the method of the flow. The methods are closures
  // that don't use this, so they can be called apart from the flow.
  const ways = {
    open: ['action.join', flow.join],
    wrong_account: ['action.switch_account', flow.switchAccount],
    unavailable: ['action.try_again', flow.check],
  } as const
  // Expired, revoked, used and not_found have no entry: the way is null and only the button home
  // remains.
  const way = view.kind in ways ? ways[view.kind as keyof typeof ways] : null
  return (
    way && (
      <Button variant="primary" loading={busy} onClick={() => void way[1]()}>
        {translate(way[0])}
      </Button>
    )
  )
}
