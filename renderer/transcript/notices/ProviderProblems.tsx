/** When the model's provider doesn't answer: a line while the Engine tries again, a card once that is up to the person. */
import { useLiveClock } from '#renderer/foundation/page/useLiveClock.ts'
import { memo, type ReactNode } from 'react'
import { redactCredentials } from '#core/secrets/credentials.ts'
import { joinClasses } from '#renderer/foundation/page/joinClasses.ts'
import { findSetupCommand } from '#renderer/foundation/page/setupCommands.ts'
import { openSettings } from '#renderer/foundation/routes/navigation.ts'
import { isFilled } from '#renderer/foundation/slots.ts'
import { useConversationPart } from '#renderer/foundation/state/useConversation.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { useLocale } from '#renderer/foundation/texts/useLocale.tsx'
import { WarningIcon } from '#renderer/kit/icons/icons.ts'
import { CollapsibleSection } from '#renderer/kit/layout/disclosure/Sections.tsx'
import { StatusLine } from '#renderer/kit/styled/status/StatusLine.tsx'
import type { TextKey } from '#renderer/locales/en/index.ts'
import { SettingsSlot } from '#renderer/shell/slots.ts'
import type { ProviderTroubleKind, RetryLine } from '#renderer/transcript/cells/statusLines.ts'
import { useOnce } from '#renderer/transcript/messages/once.ts'
import { SetupCommandBar } from '#renderer/transcript/setup/SetupCommandBar.tsx'
import { useCanOpenTerminalHere } from '#renderer/transcript/setup/useCanOpenTerminalHere.ts'
import { ActionButton, type NoticeAction, type RunAction } from './ActionButton.tsx'
import styles from './notices.module.css'
import { retryWaitText } from './readings.ts'

/**
 * The record has to name every kind, so a new one doesn't compile until it has a text.
 * `CLOUD_KEYS` replaces only some of these.
 */
const PROVIDER_TROUBLE_KEYS: Record<ProviderTroubleKind, TextKey> = {
  no_key: 'provider.no_key',
  key: 'provider.key_refused',
  access: 'provider.no_access',
  limited: 'provider.limited',
  busy: 'provider.busy',
  dropped: 'provider.dropped',
}

/** The computer forgets a key that was refused, so the session's owner is asked for one in both cases. */
const CLOUD_KEYS: Partial<typeof PROVIDER_TROUBLE_KEYS> = {
  no_key: 'provider.no_cloud_key',
  key: 'provider.cloud_key_refused',
}

/**
 * `id` is also the React key, so a list may hold each of them only once.
 */
interface ProblemAction extends NoticeAction {
  id: 'retry' | 'models'
  again?: boolean
}

type OnRetry = RunAction | null | undefined

/**
 * Resolves to undefined, so `ActionButton` shows no toast after it.
 */
const openModelsPage: RunAction = async () => void openSettings('models')

/** The models page has the keys of this computer, which are no use to one in the cloud. */
function useModelsAction() {
  // Compared with true, so that a missing answer counts as not in the cloud.
  const isInCloud = useConversationPart(({ meta }) => meta.kind === 'group') === true
  const isOffered = !isInCloud && isFilled(SettingsSlot)
  const action: ProblemAction = { id: 'models', label: translate('models.action.open'), run: openModelsPage }
  // A list of one or none, which callers spread beside the retry action in the order they need.
  return { isInCloud, models: isOffered ? [action] : [] }
}

/**
 * Without something to run there is no button at all, not a disabled one.
 */
const retryAction = (run: OnRetry, label: TextKey = 'action.try_again'): ProblemAction[] =>
  run ? [{ id: 'retry', label: translate(label), run, again: true }] : []

/**
 * The first action stands out as `glass`, so the order of the list decides which one is the main
 * button.
 */
const drawAction = (action: ProblemAction, isFirst: boolean) => (
  <ActionButton
    key={action.id}
    action={action}
    variant={isFirst ? 'glass' : 'ghost'}
    data-provider-action={action.id}
    data-retry-again={action.again ? '' : undefined}
  />
)

/**
 * Outlives the cards: one that is drawn anew with the same `newsId` isn't announced a second time.
 */
const saidProblems = new Set<string>()

interface News {
  /** Given when the person has just seen the newest turn fail with this: then a screen reader says it, once. */
  newsId?: string | null
}

interface ProviderTroubleProps extends News {
  kind: ProviderTroubleKind | 'unreachable'
  text: string
  detail: string
  actions: readonly ProblemAction[]
}

export function ProviderTrouble({ kind, text, detail, actions, newsId = null }: ProviderTroubleProps): ReactNode {
  // Without a `newsId` no key is remembered and the card gets no role. With one, the lookup made
  // at the first drawing holds while the card stays, so the role doesn't vanish as soon as the key
  // is remembered.
  const isNews = useOnce(saidProblems, newsId ?? '', newsId !== null)
  const canTerminal = useCanOpenTerminalHere()
  // The detail is searched first, and the card's own text only when that yields no command.
  const setup = findSetupCommand(detail) ?? findSetupCommand(text)
  const mark = kind === 'unreachable' ? { 'data-retry': 'gave-up' } : { 'data-provider-problem': kind }
  return (
    <div role={isNews ? 'alert' : undefined} className={joinClasses('card', styles.card, styles.trouble)} {...mark}>
      <div className={styles.troubleHead}>
        <WarningIcon size={16} />
        <p>{text}</p>
        {actions.length > 0 && <div>{actions.map((action, at) => drawAction(action, at === 0))}</div>}
      </div>
      {setup && <SetupCommandBar setup={setup} canTerminal={canTerminal} compact />}
      <CollapsibleSection title={translate('question.details')} headingLevel={4} flush className={styles.details}>
        <pre>{redactCredentials(detail)}</pre>
      </CollapsibleSection>
    </div>
  )
}

interface ProviderProblemRowProps extends News {
  trouble: ProviderTroubleKind
  detail: string
  onRetry?: OnRetry
}

export const ProviderProblemRow = memo(function ProviderProblemRow(props: ProviderProblemRowProps): ReactNode {
  const { trouble, detail, onRetry, newsId = null } = props
  useLocale()
  const { isInCloud, models } = useModelsAction()
  // Only the label differs for `dropped`; what runs is the same.
  const retry = retryAction(onRetry, trouble === 'dropped' ? 'action.continue' : 'action.try_again')
  // Trying again won't help until something about key or account has changed.
  const isTheirs = trouble === 'no_key' || trouble === 'key' || trouble === 'access'
  // The first becomes the main button: for `no_key` the models page, for `busy` trying again. In
  // the cloud `models` is empty, so retry leads either way.
  const actions = isTheirs ? [...models, ...retry] : [...retry, ...models]
  // `access` has no wording of its own for the cloud and falls back to the general one.
  return (
    <ProviderTrouble
      kind={trouble}
      text={translate((isInCloud && CLOUD_KEYS[trouble]) || PROVIDER_TROUBLE_KEYS[trouble])}
      detail={detail}
      actions={actions}
      newsId={newsId}
    />
  )
})

interface RetryNoticeProps extends News {
  gaveUp: boolean
  lines: readonly string[]
  latest: RetryLine | null
  /** When `latest` was said. */
  at: string | null
  onRetry?: OnRetry
}

export const RetryNotice = memo(function RetryNotice({
  gaveUp,
  lines,
  latest,
  at,
  onRetry,
  newsId = null,
}: RetryNoticeProps): ReactNode {
  useLocale()
  const cause = latest?.cause ?? null
  // Ticks only while there is a wait to count down. Without `latest` the last comparison is true,
  // undefined not being null, so it is the check of `cause` that keeps the clock still. As a hook
  // it has to stand above the return for `gaveUp`.
  const now = useLiveClock(!gaveUp && cause !== null && latest?.waitMs !== null)
  const { models: offered } = useModelsAction()
  // The hook above is called in any case, and its answer is dropped when no cause is known.
  const models = cause ? offered : []

  if (gaveUp) {
    // Only `limited` keeps its own kind and text after giving up. Any other cause, or none, is
    // shown as `unreachable`, with all the lines so far as the detail.
    const isLimited = cause === 'limited'
    return (
      <ProviderTrouble
        kind={isLimited ? 'limited' : 'unreachable'}
        text={translate(isLimited ? 'provider.limited' : 'transcript.unreachable')}
        detail={lines.join('\n')}
        actions={[...retryAction(onRetry), ...models]}
        newsId={newsId}
      />
    )
  }
  // Not live: a screen reader would say every second of the countdown.
  return (
    <div role="status" aria-live="off" className={styles.retry} data-retry={cause ?? 'reconnecting'}>
      <StatusLine
        state="running"
        word={latest ? retryWaitText(latest, at, now) : translate('transcript.reconnecting')}
        multiline
      />
      {models.map((action) => drawAction(action, false))}
    </div>
  )
})
