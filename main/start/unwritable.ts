/** The application can't open without its own files. Who has started it by its icon reads no terminal: a window tells them. */
import type { StartOutcome } from '#desktop/shell.ts'
import type { HostTextKey, HostTexts } from '#main/texts/texts.ts'
import type { ShowStartupDialog } from './question.ts'

type Failure = Extract<StartOutcome, { kind: 'failed' }>

const words: Partial<Record<Failure['reason'], HostTextKey>> = {
  disk_full: 'engine.disk_full',
  read_only: 'engine.disk_read_only',
  not_writable: 'engine.the_operating_system_blocked_ridavuz_from_o',
}

/** After other failures there is nothing that could show a window. */
export type TellOfDisk = (failure: Failure) => Promise<void>

interface TellingNeeds {
  texts: Pick<HostTexts, 'hostTranslate'>
  showStartupDialog: ShowStartupDialog
}

export const createTellOfDisk =
  ({ texts, showStartupDialog }: TellingNeeds): TellOfDisk =>
  async ({ reason }) => {
    const detail = words[reason]
    if (!detail) return
    const question = {
      kind: 'error' as const,
      message: texts.hostTranslate('startup.not_opened'),
      detail: texts.hostTranslate(detail),
      buttons: [texts.hostTranslate('startup.quit')],
    }
    await showStartupDialog(question).catch(() => {})
  }
