/*
 * Tells the person by toast or notice how an install or update ended. Errors go to reportNotice
 * with the refusal, if any; every other result becomes a toast worded by endedText.
 */
import type { PluginFlowResult } from '#renderer/apps/plugins/flows.ts'
import { pluginDisplayName } from '#renderer/apps/records/plugins.ts'
import type { Toasts } from '#renderer/foundation/notices/toasts.ts'
import { readableId } from '#renderer/foundation/texts/names.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { translateLive } from '#renderer/foundation/texts/useLocale.tsx'
import { reportNotice } from '#renderer/shell/stores/notices.ts'

/** How installing or updating has ended, for whoever is asked nothing about it. `isNew`: it wasn't there before. */
export function sayEnd(toasts: Toasts, name: string, result: PluginFlowResult, isNew = false): void {
  // A result without its own problem text falls back to the general "not done".
  if (result.kind === 'error') reportNotice(toasts, result.problem ?? translate('plugins.not_done'), result.refused)
  else toasts.add({ title: endedText(name, result, isNew) })
}

/**
 * Takes no error results, as sayEnd has dealt with them. The switch has no default, so a new kind
 * of result needs its own case.
 */
function endedText(name: string, { kind, detail }: Exclude<PluginFlowResult, { kind: 'error' }>, isNew: boolean) {
  // Without a detail, only the name is left to make a label from.
  const label = detail ? pluginDisplayName(detail) : readableId(name)
  switch (kind) {
    case 'no_change':
      return translateLive('plugins.no_update', { name: label })
    case 'on':
      return translateLive(isNew ? 'plugins.now_on' : 'plugins.updated', { name: label })
    case 'review':
      return isNew
        ? translateLive('plugins.installed_off', { name: label })
        : translateLive('common.pair', { a: label, b: translate('plugins.review_again') })
  }
}
