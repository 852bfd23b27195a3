/** Why a conversation isn't kept up to date, and the way back. What is on the screen stays there meanwhile. */
import { type ReactNode, useRef, useState } from 'react'
import { redactCredentials } from '#core/secrets/credentials.ts'
import { useHost } from '#renderer/foundation/state/contexts.ts'
import { useConversationPart } from '#renderer/foundation/state/useConversation.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { useLocale } from '#renderer/foundation/texts/useLocale.tsx'
import { Button } from '#renderer/kit/button/Buttons.tsx'
import { LateConnectionDetails } from '#renderer/shell/feedback/late.ts'
import { handsFocusOn } from '#renderer/shell/stores/focus.ts'
import { outOfDiskNotice } from '#renderer/transcript/cells/statusLines.ts'
import { MarkStatusLine } from '#renderer/transcript/marks/marks.tsx'
import type { Facts } from './facts.ts'
import styles from './view.module.css'

export type Reconnect = ReturnType<typeof useReconnect>

/**
 * Called once, by Conversation, which hands the result to the notices and `isRunning` to the
 * footer, so that both speak of the same attempt.
 */
export function useReconnect({ id, shared }: Facts) {
  const api = useHost(({ api }) => api)
  const person = useHost(({ state }) => state.account.person?.id ?? null)
  // A shared conversation needs both the sign-in and a known person; with one of them missing it
  // counts as signed out. One that isn't shared never does.
  const isSignedOut = useHost(({ state: { account } }) => shared && !(account.signedIn && account.person))
  const isEngineGone = useHost(({ state }) => !shared && state.engine.state === 'unavailable')
  const reload = useConversationPart(({ reload }) => reload, id)
  const [isRunning, setRunning] = useState(false)
  // State changes show only at the next render, so two quick clicks could both read `isRunning` as
  // false. The ref changes at once and lets only the first one through.
  const guard = useRef(false)

  async function connect() {
    // The host has given up on the Engine, and begins anew with the page.
    if (isEngineGone) return api.reload()
    // A sign-in that throws becomes null here, and the reload below still runs, with the person
    // known from the render.
    const account = isSignedOut ? (await api.signIn({}).catch(() => null))?.account : null
    // The id comes from the answer of the sign-in itself, because `person` was read at render and
    // still holds the old value in this closure. Where there is no `reload` yet, nothing happens.
    await reload?.(account?.signedIn && account.person ? account.person.id : person)
  }

  async function run() {
    if (guard.current) return
    guard.current = true
    setRunning(true)
    // The notice is still there when it fails, and says why.
    await connect().catch(() => {})
    // Reached after a failure as well, since the error is swallowed above. If the guard stayed
    // set, no later click would get through.
    guard.current = false
    setRunning(false)
  }
  return { run, isRunning, isSignedOut, isEngineGone }
}

export function ConnectionNotices({ facts, reconnect }: { facts: Facts; reconnect: Reconnect }): ReactNode {
  const { run, isRunning, isSignedOut, isEngineGone } = reconnect
  useLocale()
  const { state: host, api } = useHost()
  const connection = useConversationPart(({ view }) => view.connection, facts.id)
  if (!connection) return null

  // A lost Engine outranks whatever the connection says: it makes the notice a blocked one and
  // rules out the offline one below.
  const isBlocked = isEngineGone || connection.state === 'blocked'
  const isOffline = !isEngineGone && connection.state === 'offline'
  const reason = (isEngineGone && host.engine.message) || connection.reason
  // The same order as in `connect`, so that the button names what it will do. The first two cases
  // can't meet: one needs a conversation that isn't shared, the other a shared one.
  const way = isEngineGone ? 'action.try_again' : isSignedOut ? 'signin.sign_in' : 'connectors.reconnect'
  return (
    <>
      {(isBlocked || isRunning) && (
        <div ref={handsFocusOn} role="status" className={styles.notice} data-connection-blocked="">
          {isRunning ? (
            <MarkStatusLine mark={null} word={translate('state.reconnecting')} />
          ) : (
            <MarkStatusLine mark="danger" word={translate('state.disconnected')} detail={explain(reason)} multiline />
          )}
          <Button
            variant="ghost"
            loading={isRunning}
            data-connection-reconnect={isSignedOut ? 'sign-in' : ''}
            onClick={run}
          >
            {translate(way)}
          </Button>
        </div>
      )}
      {(isBlocked || isOffline) && !isRunning && (
        <LateConnectionDetails state={host} api={api} relay={facts.shared ? connection.state : undefined} />
      )}
      {isOffline && (
        <div ref={handsFocusOn} role="status" className={styles.notice} data-offline="">
          <MarkStatusLine
            mark={null}
            word={translate('state.offline')}
            detail={translate('notice.offline')}
            multiline
          />
          <Button variant="ghost" loading={isRunning} data-offline-retry="" onClick={run}>
            {translate('actions.retry')}
          </Button>
        </div>
      )}
    </>
  )
}

function explain(reason: string | null): string {
  if (!reason) return translate('notice.stream_stopped')
  // A full disk has a notice of its own. Any other reason is shown as it came, but for credentials
  // in it, which are taken out before the text reaches the screen.
  return outOfDiskNotice(reason) ?? redactCredentials(reason)
}
