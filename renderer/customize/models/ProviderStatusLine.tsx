/** How a provider is doing, below its name. */
import type { ReactNode } from 'react'
import type { EngineProvider } from '#core/engine/providers.ts'
import { useModelNames } from '#renderer/composer/models/catalogStore.ts'
import { credentialSourceLine } from '#renderer/foundation/engine/providerRules.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { StatusLine } from '#renderer/kit/styled/status/StatusLine.tsx'
import { lastCallFailureReason } from './providers.ts'

interface ProviderStatusLineProps {
  provider: EngineProvider
  /** The model of new conversations, if it is one of this provider's. */
  inUse: string | null
  /** The person is asked whether to disconnect it. */
  confirming: boolean
}

export function ProviderStatusLine({ provider, inUse, confirming }: ProviderStatusLineProps): ReactNode {
  const nameOf = useModelNames()
  if (confirming) return translate('settings.disconnect_line')
  const source = credentialSourceLine(provider)
  const reason = lastCallFailureReason(provider)
  const model = inUse && nameOf(provider, inUse)
  if (reason === null) return [source ?? translate('state.ready_to_use'), model].filter(Boolean).join(' · ')
  return (
    <>
      {source && `${source} · `}
      <StatusLine state="blocked" word={translate('models.last_call_failed_word')} />
      {` · ${[reason, model].filter(Boolean).join(' · ')}`}
    </>
  )
}
