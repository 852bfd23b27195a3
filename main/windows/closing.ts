/** Before a window closes, its page must have stored what the person wrote, and the person know what ends or waits. */
import type { DraftsStatus } from '#core/records/application.ts'
import type { Shell } from '#desktop/shell.ts'
import type { HostTexts } from '#main/texts/texts.ts'
import type { WindowContext } from './context.ts'

export interface ClosingNeeds {
  shell: Pick<Shell, 'dialogs'>
  texts: Pick<HostTexts, 'hostTranslate'>
  quit: {
    isQuitting(): boolean
    /** Asks until all is stored; null when the person keeps the window. */
    confirmDraftsSaved(window: WindowContext): Promise<DraftsStatus | null>
  }
  services: {
    /** Whether a program runs in one of its terminals. */
    runsInTerminal(window: WindowContext): boolean
  }
}

export function createClosing({ shell, texts, quit, services }: ClosingNeeds) {
  async function mayClose(context: WindowContext) {
    const status = await quit.confirmDraftsSaved(context)
    if (!status) return false
    const runs = services.runsInTerminal(context)
    if (!status.active && !runs) return true
    const waits = texts.hostTranslate('composer.close_with_pending')
    const saved = texts.hostTranslate('composer.saved_on_return')
    const [message, detail, button] = runs
      ? [
          texts.hostTranslate('terminal.end_title'),
          [texts.hostTranslate('terminal.end_body'), ...(status.active ? [`${waits} ${saved}`] : [])].join('\n\n'),
          texts.hostTranslate('terminal.end_confirm'),
        ]
      : [waits, saved, texts.hostTranslate('action.close')]
    const answer = await shell.dialogs.message(context.window, {
      kind: 'warning',
      title: 'Ridavuz',
      message,
      detail,
      buttons: [button, texts.hostTranslate('action.cancel')],
      default: 1,
      cancel: 1,
    })
    // What was written while the question stood is stored too.
    return answer === 0 && (await quit.confirmDraftsSaved(context)) !== null
  }

  /** `closes` is told when a close goes through. */
  function watchClose(context: WindowContext, closes: () => void) {
    const { window } = context
    let checking = false
    let confirmed = false
    window.onClose((request) => {
      if (request.refused) return
      if (confirmed || quit.isQuitting()) return closes()
      request.refuse()
      if (!checking) void check()
    })

    async function check() {
      checking = true
      try {
        if (!(await mayClose(context)) || window.closed) return
        // Asked once more, because by now it may be the last window.
        confirmed = true
        window.close()
      } catch {
        // The window stays, and can be closed again.
      } finally {
        confirmed = false
        checking = false
      }
    }
  }

  return { watchClose }
}
