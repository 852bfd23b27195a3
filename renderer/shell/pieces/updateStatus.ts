import type { UpdateState } from '#core/records/hostState.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import type { TextKey } from '#renderer/locales/en/index.ts'

const problems: Record<NonNullable<UpdateState['problem']>, TextKey> = {
  check: 'update.check_failed',
  unpublished: 'update.unpublished',
  download: 'update.download_failed',
  mismatch: 'update.mismatch',
  space: 'engine.disk_full',
  install: 'update.install_failed',
}

/** How an update stands, in a sentence; null when there is none. */
export function updateStatusText({ phase, version, percent, problem }: UpdateState): string | null {
  const values = { version: version ?? '', percent: percent ?? 0 }
  switch (phase) {
    case 'idle':
      return null
    case 'checking':
      return translate('update.checking')
    case 'available':
      return translate('update.available', values)
    case 'downloading':
      return translate('update.downloading_menu', values)
    case 'ready':
      return translate('update.ready', values)
    case 'waiting':
      return translate('update.holding')
    case 'installing':
      return translate('update.row_installing')
    case 'error':
      return translate(problems[problem ?? 'check'])
  }
}
