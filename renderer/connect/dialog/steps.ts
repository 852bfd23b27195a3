/** What the dialog shows: always one of these. */
import type { ExternalAgent } from '#core/engine/externalAgents.ts'
import type { EngineProvider } from '#core/engine/providers.ts'
import type { ProviderGroup } from '#renderer/connect/providers/groups.ts'
import type { BrowserStep } from '#renderer/connect/signIn/signIn.ts'
import { providerDisplayName } from '#renderer/foundation/engine/providerModels.ts'
import type { ConnectRequest } from '#renderer/foundation/routes/connect.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'

export type ConnectStep =
  | { kind: 'list' }
  | { kind: 'variants'; group: ProviderGroup }
  /** A key, or signing in. */
  | { kind: 'methods'; provider: EngineProvider }
  /** `initialKey`: the person has pasted it already. */
  | { kind: 'key'; provider: EngineProvider; replace: boolean; initialKey?: string }
  | BrowserStep
  /** A server of the person's own, which may not run. */
  | { kind: 'local'; provider: EngineProvider; busy: boolean }
  /** `forNow`: its key is forgotten when the Engine ends. */
  | { kind: 'models'; provider: EngineProvider; forNow: boolean }
  | { kind: 'agent'; service: ExternalAgent }

export function stepTitle(step: ConnectStep): string {
  switch (step.kind) {
    case 'list':
      return translate('action.connect_model')
    case 'agent':
      return translate('connect.home.agent')
    case 'variants':
      return step.group.name
    case 'models':
      return providerDisplayName(step.provider)
    default: {
      const provider = providerDisplayName(step.provider)
      const isReplaced = step.kind === 'key' && step.replace
      return translate(isReplaced ? 'connect.replace_title' : 'connect.title_provider', { provider })
    }
  }
}

/** Where the dialog began there is nothing to go back to. */
export function canGoBack(step: ConnectStep, request: ConnectRequest): boolean {
  if (step.kind === 'list') return false
  if (step.kind === 'key') return !request.replace
  return step.kind !== 'agent' || !request.agent
}
