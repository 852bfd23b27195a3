/** A connected provider: how it is doing, its models, and the way out. */
import { type KeyboardEvent, type ReactNode, useEffect, useId, useRef } from 'react'
import type { EngineProvider } from '#core/engine/providers.ts'
import { credentialSourceLabel } from '#renderer/composer/models/credentialSource.ts'
import type { Person } from '#renderer/composer/models/list/byPerson.ts'
import { type ModelPreferences, toggleHiddenProvider } from '#renderer/composer/models/list/preferences.ts'
import { ProviderMark } from '#renderer/connect/providers/rows.tsx'
import { providerDisplayName } from '#renderer/foundation/engine/providerModels.ts'
import { routeIdOf } from '#renderer/foundation/engine/providerRules.ts'
import { openConnect } from '#renderer/foundation/routes/connect.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { Button, IconButton } from '#renderer/kit/button/Buttons.tsx'
import {
  ChevronDownIcon,
  ChevronUpIcon,
  EyeIcon,
  EyeOffIcon,
  KeyIcon,
  RetryIcon,
  UnplugIcon,
} from '#renderer/kit/icons/icons.ts'
import { focusNeighbourOf } from '#renderer/kit/layout/pieces/focusNeighbour.ts'
import { classes } from '#renderer/kit/styled/classes.ts'
import styles from './models.module.css'
import { ProviderStatusLine } from './ProviderStatusLine.tsx'
import { hasFailed, keyOf, renewalOf } from './providers.ts'

interface ModelsProviderRowProps {
  provider: EngineProvider
  inUse: string | null
  person: Person
  preferences: ModelPreferences
  isOpen: boolean
  isRefreshing: boolean
  isConfirming: boolean
  onToggle(): void
  onRefresh(): void
  /** Something about its connection has changed. */
  onRenewed(): void
  onConfirm(isAsked: boolean): void
  /** Answers whether it is disconnected. */
  onDisconnect(): Promise<boolean>
  /** Its models, while it is open. */
  children?: ReactNode
}

export function ModelsProviderRow(props: ModelsProviderRowProps): ReactNode {
  const { provider, inUse, preferences, isOpen, isConfirming, children } = props
  const row = useRef<HTMLLIElement>(null)
  const nameId = useId()
  const source = credentialSourceLabel(provider)
  const isAsked = isConfirming && renewalOf(provider) !== null

  // Where the person was before the question.
  const wasAnswered = useRef(false)
  useEffect(() => {
    if (isAsked || !wasAnswered.current) return
    wasAnswered.current = false
    row.current?.querySelector<HTMLElement>('[data-disconnect]')?.focus()
  }, [isAsked])

  function answer() {
    wasAnswered.current = true
    props.onConfirm(false)
  }

  async function disconnect() {
    answer()
    const isDone = await props.onDisconnect()
    const { current: own } = row
    // The row is about to go.
    if (isDone && own?.contains(document.activeElement)) focusNeighbourOf(own, own.closest('[data-models-page]')!)
  }

  return (
    <li ref={row} className={styles.provider} data-provider={routeIdOf(provider)} data-open={isOpen ? '' : undefined}>
      <div className={styles.thing}>
        <ProviderMark provider={provider} />
        <div className={styles.words}>
          <span className={styles.name}>
            <span className="cut" id={nameId}>
              {providerDisplayName(provider)}
            </span>
            {source && <small>{source}</small>}
            {preferences.hiddenProviders.has(keyOf(provider)) && <small>{translate('models.hidden_badge')}</small>}
          </span>
          <small>
            <ProviderStatusLine {...{ provider, inUse }} confirming={isAsked} />
          </small>
        </div>
        {isAsked ? (
          <Question onCancel={answer} onDisconnect={() => void disconnect()} />
        ) : (
          <Actions {...props} nameId={nameId} />
        )}
      </div>
      {isOpen && children}
    </li>
  )
}

function Question({ onCancel, onDisconnect }: { onCancel(): void; onDisconnect(): void }) {
  function hearKey(event: KeyboardEvent) {
    if (event.key !== 'Escape') return
    // The settings around stay open.
    event.preventDefault()
    event.stopPropagation()
    onCancel()
  }
  return (
    <span className={styles.question}>
      <Button variant="ghost" data-size="compact" autoFocus onClick={onCancel} onKeyDown={hearKey}>
        {translate('action.cancel')}
      </Button>
      <Button
        variant="danger"
        data-size="compact"
        data-disconnect-confirm=""
        onClick={onDisconnect}
        onKeyDown={hearKey}
      >
        {translate('settings.disconnect')}
      </Button>
    </span>
  )
}

function Actions(props: ModelsProviderRowProps & { nameId: string }) {
  const { provider, nameId, person, preferences, isOpen, isRefreshing } = props
  const key = keyOf(provider)
  const isHidden = preferences.hiddenProviders.has(key)
  const hasModels = provider.has_model_catalog !== false
  const renewal = renewalOf(provider)
  // Each says what it does; which provider it means, only who can't see the row has to hear.
  const small = { 'data-size': 'compact', 'aria-describedby': nameId }

  const renew = () => renewal && openConnect({ ...renewal.request, onConnected: props.onRenewed })
  /** What helps after a failure doesn't wait for the pointer. */
  const isUrgent = hasFailed(provider)
  return (
    <>
      <span className={styles.later}>
        {hasModels && (
          <IconButton
            {...small}
            label={translate('models.refresh_provider')}
            icon={isRefreshing ? <span aria-hidden className={classes.spinner} /> : <RetryIcon size={14} />}
            aria-busy={isRefreshing || undefined}
            disabled={isRefreshing}
            focusableWhenDisabled
            onClick={props.onRefresh}
          />
        )}
        <IconButton
          {...small}
          label={translate(isHidden ? 'models.show_in_picker' : 'models.hide_in_picker')}
          icon={isHidden ? <EyeIcon size={14} /> : <EyeOffIcon size={14} />}
          aria-pressed={isHidden}
          onClick={() => void toggleHiddenProvider(person, key)}
        />
        {renewal && !isUrgent && (
          <IconButton {...small} label={translate(renewal.label)} icon={<KeyIcon size={14} />} onClick={renew} />
        )}
        {renewal && (
          <IconButton
            {...small}
            label={translate('settings.disconnect_title', { provider: providerDisplayName(provider) })}
            icon={<UnplugIcon size={14} />}
            data-disconnect=""
            onClick={() => props.onConfirm(true)}
          />
        )}
      </span>
      {renewal && isUrgent && (
        <Button {...small} onClick={renew}>
          {translate(renewal.label)}
        </Button>
      )}
      {hasModels && (
        <button
          type="button"
          className={styles.toggle}
          aria-expanded={isOpen}
          aria-describedby={nameId}
          onClick={props.onToggle}
        >
          <span>{translate(isOpen ? 'models.hide_models' : 'models.show_models')}</span>
          {isOpen ? <ChevronUpIcon size={14} /> : <ChevronDownIcon size={14} />}
        </button>
      )}
    </>
  )
}
