import { translate } from '#renderer/foundation/texts/texts.ts'
import type { TextValues } from '#renderer/foundation/texts/createTexts.ts'
import type { TextKey } from '#renderer/locales/en/index.ts'
import type { Toasts } from './toasts.ts'

/** Says what became of something that the person asked for in passing. */
export function toastActionResult(
  toasts: Pick<Toasts, 'add'>,
  result: { ok: boolean; problem?: string | null },
  successKey: TextKey,
  values?: TextValues,
): void {
  toasts.add({
    title: result.ok ? translate(successKey, values) : (result.problem ?? translate('actions.not_done')),
  })
}
