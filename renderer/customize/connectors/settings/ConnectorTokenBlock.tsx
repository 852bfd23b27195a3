/*
 * Lets the person save, unlock or remove the token of one connector. The outer component only
 * decides whether there is anything to draw; the inner one asks the host once it is mounted
 * whether a token is saved or locked, and holds the answer beside the typed text. Saving goes
 * through `storeConnectorToken`, while removing and unlocking share `run`, which sends the
 * command, tells the outcome in a toast and may then wait for a restart. While `isBusy` or
 * `isRestarting` is set, neither path starts anything else.
 */
import { type FormEvent, type ReactNode, useEffect, useState } from 'react'
import type { HostApi } from '#core/bridge/hostApi.ts'
import type { ConnectorTokenAnswer } from '#core/records/connectors.ts'
import { useIsHere } from '#renderer/foundation/page/useIsHere.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { translateLive, useLocale } from '#renderer/foundation/texts/useLocale.tsx'
import { Button } from '#renderer/kit/button/Buttons.tsx'
import { StatusLine } from '#renderer/kit/styled/status/StatusLine.tsx'
import { useToastManager } from '#renderer/kit/toast/toastManager.ts'
import type { TextKey } from '#renderer/locales/en/index.ts'
import { handsFocusWithin } from '#renderer/shell/pieces/settings/handFocus.ts'
import { DetailBlock } from '#renderer/customize/connectors/detail/DetailBlock.tsx'
import { SecretInput } from './SecretInput.tsx'
import styles from './settings.module.css'
import { awaitConnectorRestart, forgetWaitingToken, noteWaitingToken, storeConnectorToken } from './token.ts'

/**
 * Made once, outside the components: React detaches and reattaches a ref callback whose identity
 * changes between renders.
 */
const handsFocusToField = handsFocusWithin('section', 'input')

interface ConnectorTokenBlockProps {
  api: HostApi
  name: string
  /** The connector is told to use one. */
  configured: boolean
  /** The connector may be another one now. */
  onChanged(name: string): void
}

/** The token of a connector elsewhere. It is shown to nobody again. */
export function ConnectorTokenBlock(props: ConnectorTokenBlockProps): ReactNode {
  useLocale()
  // A host without this method gets no block at all, so `TokenBlock` calls it without checking
  // again.
  if (!props.api.connectorToken) return null
  // The key remounts the block for another connector, so a half-typed token or a busy state can't
  // carry over to it.
  return <TokenBlock key={props.name} {...props} />
}

function TokenBlock({ api, name, configured, onChanged }: ConnectorTokenBlockProps) {
  const toasts = useToastManager()
  const [typed, setTyped] = useState('')
  const [kept, setKept] = useState({ saved: false, locked: false })
  const [isBusy, setBusy] = useState(false)
  const [isRestarting, setRestarting] = useState(false)
  const isHere = useIsHere()
  const say = (key: TextKey) => void toasts.add({ title: translateLive(key) })

  useEffect(() => {
    // A failed or refused question leaves `kept` as it was, so the block then shows just the
    // field.
    api.connectorToken({ command: 'has', server: name }).then(
      ({ ok, saved, locked }) => ok && setKept({ saved, locked }),
      () => {},
    )
  }, [api, name])

  async function save(event: FormEvent) {
    event.preventDefault()
    const token = typed.trim()
    if (!token || isBusy || isRestarting) return
    // Emptied before the request is sent, so a token that couldn't be stored has to be typed
    // again.
    setTyped('')
    setBusy(true)
    const stored = await storeConnectorToken(api, name, token, onChanged, {
      alive: isHere,
      onRestarting: setRestarting,
    })
    setBusy(false)
    if (!stored) return say('connectors.token.failed')
    setKept({ saved: true, locked: false })
    say(stored === 'later' ? 'connectors.token.later' : 'connectors.token.done')
  }

  /** What it answers is what the person is told. */
  async function run(command: 'clear' | 'unlock', outcome: (answer: ConnectorTokenAnswer | null) => TextKey) {
    if (isBusy || isRestarting) return
    setBusy(true)
    const answer = await api.connectorToken({ command, server: name }).catch(() => null)
    // A rejected call and an answer that isn't `ok` both become null, which `outcome` words as a
    // failure.
    const done = answer?.ok ? answer : null
    if (command === 'clear' && done) forgetWaitingToken(name)
    if (command === 'unlock' && done?.applied === 'later') noteWaitingToken(api, name)
    setBusy(false)
    say(outcome(done))
    if (!done) return
    // After `clear` both flags are false. After `unlock` the lock is gone, but `saved` follows the
    // answer, as there may turn out to be no token.
    setKept({ saved: command === 'unlock' && done.saved, locked: false })
    // Only a change applied at once is followed by the wait; with `later` the buttons are free
    // again straight away.
    if (done.applied !== 'now') return
    setRestarting(true)
    await awaitConnectorRestart(api, name, onChanged, isHere)
    setRestarting(false)
  }

  const remove = () => run('clear', (done) => (done ? 'connectors.token.removed' : 'connectors.token.failed'))
  const unlock = () =>
    run('unlock', (done) => {
      if (!done) return 'connectors.token.unlock_failed'
      if (!done.saved) return 'connectors.token.none'
      return done.applied === 'later' ? 'connectors.token.unlocked_later' : 'connectors.token.unlocked'
    })

  // A locked token that the connector isn't told to use asks for no unlocking; it can still be
  // shown as saved and removed.
  const isLocked = kept.locked && configured
  const buttons = { ref: handsFocusToField, 'data-size': 'compact', loading: isBusy, disabled: isRestarting }
  return (
    <DetailBlock title={translate('connectors.token.title')} line={translate('connectors.token.line')}>
      {isRestarting && <StatusLine state="running" word={translate('connectors.token.restarting')} />}
      {(isLocked || kept.saved) && (
        <p className={styles.kept}>
          {translate(isLocked ? 'connectors.token.locked' : 'connectors.token.saved')}
          {isLocked && (
            <Button {...buttons} onClick={() => void unlock()}>
              {translate('connectors.token.unlock')}
            </Button>
          )}
          <Button {...buttons} variant="ghost" onClick={() => void remove()}>
            {translate('connectors.token.remove')}
          </Button>
        </p>
      )}
      <form className={styles.token} onSubmit={(event) => void save(event)}>
        <SecretInput
          aria-label={translate('connectors.token.field')}
          // It keeps the focus of whoever has just saved by Enter.
          readOnly={isBusy || isRestarting}
          value={typed}
          onValueChange={setTyped}
        />
        <Button type="submit" focusableWhenDisabled loading={isBusy} disabled={!typed.trim() || isRestarting}>
          {translate('connectors.token.save')}
        </Button>
      </form>
    </DetailBlock>
  )
}
