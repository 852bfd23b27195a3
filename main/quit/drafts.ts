/**
 * Before a page ends, it must have stored what the person wrote. The host asks it, and ends it only when it says so or
 * when the person has decided.
 */
import type { Clock } from '#core/clock.ts'
import type { DraftsStatus } from '#core/records/application.ts'
import type { Page, Shell } from '#desktop/shell.ts'
import type { HostTexts } from '#main/texts/texts.ts'
import { liveContexts, type WindowContext, type WindowContexts } from '#main/windows/context.ts'
import { windowInSight } from './inSight.ts'

export interface DraftsNeeds {
  shell: Pick<Shell, 'windows' | 'dialogs'>
  clock: Clock
  uuid(): string
  windowContexts: WindowContexts
  texts: Pick<HostTexts, 'hostTranslate'>
}

export type Drafts = ReturnType<typeof createDrafts>

const answerLimitMs = 5000

export function createDrafts({ shell, clock, uuid, windowContexts, texts }: DraftsNeeds) {
  /** Questions without an answer, by the word that page and host know them by. */
  const pending = new Map<string, { page: Page; finish(status: DraftsStatus): void }>()

  function ask({ window }: WindowContext) {
    const { page } = window
    const nothingLeft = { saved: true, active: false }
    return new Promise<DraftsStatus>((done) => {
      // Nobody is there who could save anything or answer.
      if (window.closed || page.crashed) return done(nothingLeft)
      const check = uuid()
      const finish = (status: DraftsStatus) => {
        for (const off of offs) off()
        pending.delete(check)
        done(status)
      }
      const push = () => page.push('vl:check-drafts', check)
      const gone = () => finish(nothingLeft)
      pending.set(check, { page, finish })
      const offs = [
        clock.after(answerLimitMs, () => finish({ saved: false, active: true })),
        page.onCrashed(gone),
        page.onClosed(gone),
        // A document that was still loading has not heard the question.
        page.onLoaded(push),
      ]
      push()
    })
  }

  /** Lets a window's page, or those of all main windows, store what they have, and answers whether they could. */
  async function checkDraftsSaved(context: WindowContext | null): Promise<DraftsStatus> {
    const answers = await Promise.all((context ? [context] : liveContexts(windowContexts)).map(ask))
    return { saved: answers.every(({ saved }) => saved), active: answers.some(({ active }) => active) }
  }

  /** The same until all is stored; null when the person would rather keep what is open. */
  async function confirmDraftsSaved(context: WindowContext | null): Promise<DraftsStatus | null> {
    for (;;) {
      const status = await checkDraftsSaved(context)
      if (status.saved) return status
      const answer = await shell.dialogs.message(context?.window ?? windowInSight(shell.windows), {
        kind: 'warning',
        title: 'Ridavuz',
        message: texts.hostTranslate('composer.save_failed'),
        detail: texts.hostTranslate('composer.keep_open'),
        buttons: [texts.hostTranslate('action.try_again'), texts.hostTranslate('action.cancel')],
        default: 0,
        cancel: 1,
      })
      if (answer !== 0) return null
    }
  }

  /** Only the page that was asked can answer, and only once. */
  function receiveDraftsChecked({ window }: WindowContext, check: string, status: DraftsStatus) {
    const asked = pending.get(check)
    if (asked?.page === window.page) asked.finish(status)
  }

  return { checkDraftsSaved, confirmDraftsSaved, receiveDraftsChecked }
}
