import type { ReactNode } from 'react'
import type { HostApi } from '#core/bridge/hostApi.ts'
import styles from '#renderer/connect/connect.module.css'
import { Problem } from '#renderer/connect/dialog/pieces.tsx'
import { Step } from '#renderer/connect/dialog/Step.tsx'
import { providerDisplayName } from '#renderer/foundation/engine/providerModels.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { Button } from '#renderer/kit/button/Buttons.tsx'
import { CheckIcon } from '#renderer/kit/icons/icons.ts'
import { StatusLine } from '#renderer/kit/styled/status/StatusLine.tsx'
import { useCopied } from '#renderer/shell/pieces/useCopied.ts'
import type { BrowserStep } from './signIn.ts'

interface BrowserSignInStepProps {
  api: Pick<HostApi, 'openExternal'>
  step: BrowserStep
  onRetry(): void
  onCancel(): void
}

/** The person signs in elsewhere; here is how to get there, and that it is waited for. */
export function BrowserSignInStep({ api, step, onRetry, onCancel }: BrowserSignInStepProps): ReactNode {
  const { problem, attempt, url } = step
  const provider = providerDisplayName(step.provider)
  const { copied, copy } = useCopied(url ?? '')
  const cancel = (
    <Button variant="ghost" onClick={onCancel}>
      {translate('action.cancel')}
    </Button>
  )
  if (problem) {
    const text = problem === 'expired' ? translate('connect.timeout') : translate('connect.error.other', { provider })
    return (
      <Problem text={text} onRetry={onRetry}>
        {cancel}
      </Problem>
    )
  }
  return (
    <Step>
      <div className={styles.line} role="status">
        <StatusLine
          multiline
          state="running"
          word={attempt ? translate('connect.browser_line', { provider }) : translate('state.starting')}
        />
      </div>
      <div className={styles.actions}>
        {cancel}
        <Button
          disabled={!url}
          icon={copied && url ? <CheckIcon size={14} /> : undefined}
          data-connect-copy-link=""
          onClick={copy}
        >
          {translate(copied && url ? 'action.copied' : 'connect.copy_link')}
        </Button>
        <Button variant="primary" disabled={!url} onClick={() => url && void api.openExternal(url).catch(() => {})}>
          {translate('connect.open_browser')}
        </Button>
      </div>
    </Step>
  )
}
