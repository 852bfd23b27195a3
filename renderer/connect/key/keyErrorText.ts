import type { KeySaveOutcome } from '#renderer/foundation/engine/providers.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'

/** Why a key wasn't taken. */
export function keyErrorText(outcome: KeySaveOutcome, provider: string): string {
  switch (outcome) {
    case 'rejected':
      return translate('connect.error.rejected')
    case 'conflict':
      return translate('settings.set_elsewhere')
    case 'forbidden':
    case 'unreachable':
      return translate(`connect.error.${outcome}`, { provider })
    default:
      return translate('connect.error.other', { provider })
  }
}
