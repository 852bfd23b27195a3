/** The two requests about all that the platform knows of a person. Only the host makes them, and never unasked. */
import type { Handlers } from '#core/channels/types.ts'
import { UserDataExport } from '#core/records/account.ts'
import type { RequestResult } from '#core/records/requests.ts'
import type { Shell } from '#desktop/shell.ts'
import type { HostStates } from '#main/state/state.ts'
import type { HostTexts } from '#main/texts/texts.ts'
import { writeExportFile } from '#main/transfers/writing.ts'
import type { WindowContext } from '#main/windows/context.ts'
import { notSent } from './exchange.ts'
import type { RaiseFence } from './fence.ts'
import type { ForwardRequest } from './requests.ts'

export interface PersonalDataNeeds {
  shell: Pick<Shell, 'dialogs'>
  texts: Pick<HostTexts, 'hostTranslate'>
  fence: RaiseFence
  forwardRequest: ForwardRequest
  /** Whether anybody can tell who is signed in; asks anew when that was long ago. */
  isPersonKnown(window: WindowContext): Promise<boolean>
  hostStateFor: HostStates['hostStateFor']
  logError(context: string, error: unknown): void
}

/**
 * The page may not ask for this path: forwardRequest lets it pass only when an expected person
 * comes along, so both calls below have to hand one over.
 */
const deletion = { target: 'platform', path: '/api/data/delete-account' } as const

export function personalDataHandlers(needs: PersonalDataNeeds) {
  const { shell, texts, fence, forwardRequest, isPersonKnown, hostStateFor, logError } = needs
  return {
    async 'vl:export-account-data'(context, person) {
      // Asked for its effect, so that the fence reads a recent account. The result can be ignored,
      // because forwardRequest asks again and answers notSent when nobody can tell.
      await isPersonKnown(context)
      const before = fence(context)
      if (before.person !== person) return 'failed'
      const request = { target: 'platform', method: 'GET', path: '/api/data/export' } as const
      // Naming the person also keeps this answer out of the sharing between windows, since
      // forwardRequest shares only when no person is expected.
      const file = readExportFile(await forwardRequest(context, request, person), person)
      if (!file || !before.holds('window', 'person')) return 'failed'
      const kinds = [{ name: 'JSON', extensions: ['json'] }]
      const path = await shell.dialogs.save(context.window, { name: file.name, kinds })
      if (path === null) return 'cancelled'
      // The dialog may have stood open for long, so what is known of the account is brought up to
      // date before the check handed to the writer compares it.
      await isPersonKnown(context)
      try {
        return await writeExportFile(path, Buffer.from(file.text), () => before.holds('person'))
      } catch (error) {
        logError('export account data', error)
        return 'failed'
      }
    },
    async 'vl:change-account-deletion'(context, person, action) {
      if (!(await isPersonKnown(context))) return notSent
      const { signedIn, person: shown } = hostStateFor(context).account
      // A request made for one person must not open a dialog that names another; the page gets the
      // same 401 as for any lost sign-in.
      if (!signedIn || shown?.id !== person) return { status: 401, body: null }
      // Taking a deletion back destroys nothing, so it goes out without a question.
      if (action === 'cancel') return forwardRequest(context, { ...deletion, method: 'DELETE' }, person)
      const answer = await shell.dialogs.message(context.window, {
        kind: 'warning',
        message: texts.hostTranslate('privacy.confirm', { name: shown.name }),
        detail: texts.hostTranslate('privacy.consequences'),
        buttons: [texts.hostTranslate('action.cancel'), texts.hostTranslate('privacy.schedule')],
        default: 0,
        cancel: 0,
      })
      // Buttons count from 0, and 0 is both the default and the answer to closing the dialog. Only
      // 1 schedules the deletion; null tells the page that nothing was asked of the platform.
      if (answer !== 1 || context.window.closed) return null
      const body = { reason: 'user_requested', gracePeriodDays: 30 }
      return forwardRequest(context, { ...deletion, method: 'POST', body }, person)
    },
  } satisfies Partial<Handlers<WindowContext>>
}

/** What is saved is the platform's own record, with all that it holds; null when it isn't this person's. */
export function readExportFile({ status, body }: RequestResult, person: string) {
  // Any status but 200, and any body that doesn't fit the schema, leaves this undefined; the
  // comparison of the id below then fails too and gives null.
  const read = status === 200 ? UserDataExport.safeParse(body).data : undefined
  if (read?.export.profile.id !== person) return null
  // Taken from the body and not from the parsed copy, so that fields the schema doesn't know can't
  // get lost. The first ten characters of exportedAt, its day, go into the file name.
  const { export: whole } = body as { export: unknown }
  return {
    name: `ridavuz-data-${read.export.exportedAt.slice(0, 10)}.json`,
    text: `${JSON.stringify(whole, null, 2)}\n`,
  }
}
