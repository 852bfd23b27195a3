/*
 * Turns the state of an update into one translated sentence for display. The phase picks the text,
 * and version, percent, problem or commands fill in what that phase needs. Only the idle phase
 * gives null, so a caller can take null as nothing to show.
 */
import type { UpdateState } from '#core/records/hostState.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import type { TextKey } from '#renderer/locales/en/index.ts'

/**
 * The Record type asks for a text for each problem, so a new kind of problem fails to compile
 * until it gets one here.
 */
const problems: Record<NonNullable<UpdateState['problem']>, TextKey> = {
  check: 'update.check_failed',
  unpublished: 'update.unpublished',
  download: 'update.download_failed',
  mismatch: 'update.mismatch',
  space: 'engine.disk_full',
  install: 'update.install_failed',
}

/** They may never end by themselves, so the person can end them. */
export const waitsForCommands = ({ commands = [] }: UpdateState) => commands.length > 0

/** How an update stands, in a sentence; null when there is none. */
export function updateStatusText(update: UpdateState): string | null {
  const { phase, version, percent, problem } = update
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
      // With commands a and b the sentence lists "a, b"; with an empty or absent list it falls
      // back to the general text about holding.
      return waitsForCommands(update)
        ? translate('update.waits_for', { commands: update.commands!.join(', ') })
        : translate('update.holding')
    case 'installing':
      return translate('update.row_installing')
    case 'error':
      // An error that names no problem is told as a failed check.
      return translate(problems[problem ?? 'check'])
  }
}
