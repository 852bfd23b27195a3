/*
 * Shows a popover that asks for a sign-in, runs it through the host and reports how it ended.
 * `phase` picks the text and the buttons: it goes from asking to waiting, and from there to
 * trouble or to a closed popover. Two things guard a running attempt: `begin` makes the answers of
 * older attempts stale, and `abandon` holds the way to cancel the current one. Closing, unmounting
 * and the time limit go through both, so a late answer changes nothing.
 */
import { type ReactNode, useEffect, useEffectEvent, useLayoutEffect, useRef, useState } from 'react'
import { systemClock } from '#core/clock.ts'
import { joinClasses } from '#renderer/foundation/page/joinClasses.ts'
import { latest } from '#renderer/foundation/latest.ts'
import { useApp, useHost } from '#renderer/foundation/state/contexts.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { useLocale } from '#renderer/foundation/texts/useLocale.tsx'
import { Button } from '#renderer/kit/button/Buttons.tsx'
import { usePortalContainer } from '#renderer/kit/core/react/portal.ts'
import { WarningIcon } from '#renderer/kit/icons/icons.ts'
import { PopoverContentPart, PopoverRoot, PopoverTitle } from '#renderer/kit/popover/popoverParts.tsx'
import { classes } from '#renderer/kit/styled/classes.ts'
import { StatusLine } from '#renderer/kit/styled/status/StatusLine.tsx'
import { Creature } from '#renderer/shell/slots.ts'
import sheet from '#renderer/shell/pieces/smallSheet.module.css'
import styles from './signInAsk.module.css'

export interface SignInAskProps {
  open: boolean
  onOpenChange(open: boolean): void
  anchor: HTMLElement | null
  title: string
  body: string
  /** The person has signed in here. */
  onSignedIn(): void
}

type Phase = { kind: 'ask' | 'waiting' } | { kind: 'trouble'; tone: 'warning' | 'error'; text: string }

/**
 * Two minutes.
 */
const patienceMs = 120_000
/**
 * One shared object, because the focus effect below compares by identity; a fresh `{ kind: 'ask'
 * }` would count as a change and pull the focus.
 */
const ask: Phase = { kind: 'ask' }

export function SignInAsk({ open, onOpenChange, anchor, title, body, onSignedIn }: SignInAskProps): ReactNode {
  useLocale()
  const api = useHost(({ api }) => api)
  const refresh = useApp(({ refresh }) => refresh)
  const around = usePortalContainer()
  // A dialog takes the focus back from whatever doesn't lie in it.
  const container = anchor?.closest('[role="dialog"]') ?? around ?? document.body
  const [phase, setPhase] = useState<Phase>(ask)
  const [begin] = useState(latest)
  /** Ends the sign-in that is under way, if there is one. */
  const abandon = useRef<(() => void) | null>(null)

  // An effect event, so the cleanup below can call it without listing it as a dependency. Calling
  // `begin` without keeping its result only serves to outdate the attempt that is running.
  const leave = useEffectEvent(() => {
    begin()
    abandon.current?.()
    setPhase(ask)
  })
  // The work lies in the cleanup, which runs when `open` turns false and also when the component
  // unmounts while open.
  useEffect(() => (open ? () => leave() : undefined), [open])

  async function signIn() {
    const isLatest = begin()
    const tellLate = () => setPhase({ kind: 'trouble', tone: 'warning', text: translate('signin.timeout') })
    // Abandoning alone isn't enough: the pending `signIn` may still settle afterwards, and `begin`
    // makes the check after the await drop it, so that the timeout text stays.
    const calm = systemClock.after(patienceMs, () => {
      abandon.current?.()
      begin()
      tellLate()
    })
    // Stops the timer and clears itself before it tells the host, so one attempt is cancelled at
    // most once. The host may lack `cancelSignIn`, and a failed cancel is ignored.
    abandon.current = () => {
      calm()
      abandon.current = null
      api.cancelSignIn?.().catch(() => {})
    }
    setPhase({ kind: 'waiting' })
    // A rejected call becomes null and ends in the same trouble text as the timeout.
    const state = await api.signIn({}).catch(() => null)
    // This has to come before anything is touched: by now the timer and `abandon` may belong to a
    // newer attempt.
    if (!isLatest()) return
    calm()
    // From here on there is nothing to abandon: closing must not take back what is done.
    abandon.current = null
    if (!state) return tellLate()
    const { account, engine } = state
    if (!account.signedIn) {
      const text = account.message ?? engine.message ?? translate('signin.failed')
      return setPhase({ kind: 'trouble', tone: 'error', text })
    }
    // Closing makes the effect's cleanup run `leave`, which finds `abandon` empty and therefore
    // sends no cancel to the host.
    onOpenChange(false)
    void refresh()
    onSignedIn()
  }

  const isWaiting = phase.kind === 'waiting'
  /** What is open from the start takes no focus. */
  const [isShown, show] = useState(false)
  useEffect(() => show(open), [open])

  const leaveButton = useRef<HTMLButtonElement>(null)
  const goOnButton = useRef<HTMLButtonElement>(null)
  // The button that was pressed goes with its phase.
  useLayoutEffect(() => {
    // While waiting, the primary button isn't rendered, so its ref is null and the cancel button
    // takes the focus; in trouble it goes to the button that tries again.
    if (phase !== ask) (goOnButton.current ?? leaveButton.current)?.focus()
  }, [phase])

  return (
    <PopoverRoot open={isShown} onOpenChange={onOpenChange} container={container}>
      <PopoverContentPart
        className={joinClasses(classes.overlay, classes.anchored, sheet.sheet)}
        anchor={anchor ?? undefined}
        align="end"
        sideOffset={12}
        data-sign-in-ask=""
      >
        <header className={styles.head}>
          <Creature size={32} />
          <PopoverTitle className={sheet.title}>{title}</PopoverTitle>
        </header>
        {phase.kind === 'ask' && <p className={sheet.body}>{body}</p>}
        {isWaiting && (
          <p role="status">
            <StatusLine state="running" word={translate('signin.waiting')} />
          </p>
        )}
        {phase.kind === 'trouble' && (
          <p role="alert" className={styles.trouble} data-tone={phase.tone}>
            <WarningIcon />
            {phase.text}
          </p>
        )}
        <footer className={sheet.actions}>
          <Button ref={leaveButton} variant="ghost" onClick={() => onOpenChange(false)}>
            {translate(isWaiting ? 'action.cancel' : 'signin.not_now')}
          </Button>
          {!isWaiting && (
            <Button ref={goOnButton} variant="primary" onClick={() => void signIn()}>
              {translate(phase.kind === 'ask' ? 'signin.sign_in' : 'action.try_again')}
            </Button>
          )}
        </footer>
      </PopoverContentPart>
    </PopoverRoot>
  )
}
