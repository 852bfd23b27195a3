import type { TextValues } from '#renderer/foundation/texts/createTexts.ts'
import type { TextKey } from '#renderer/locales/en/index.ts'
import type { CommandContext } from '#renderer/shell/actions/types.ts'

/** What was done, with the way back if there is one, or why it wasn't. */
export const sayResult = (
  { s }: CommandContext,
  { ok, problem }: { ok: boolean; problem?: string | null },
  success: TextKey,
  values: TextValues,
  undo?: () => void,
): void => (ok ? s.toast(s.says(success, values), undo) : s.toast(problem ?? s.says('actions.not_done')))
