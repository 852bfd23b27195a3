import { translate } from '#renderer/foundation/texts/texts.ts'
import type { TextKey } from '#renderer/locales/en/index.ts'

/** Whose a skill is. */
export function skillScopeLabel(scope: string, plugin?: string | null): string {
  if (scope === 'project') return translate('settings.project.scope.project')
  if (scope === 'built_in') return translate('plugins.built_in')
  if (scope !== 'plugin') return translate('settings.project.scope.global')
  return plugin
    ? translate('settings.project.scope.plugin_named', { name: plugin })
    : translate('settings.project.scope.plugin')
}

const states: Readonly<Record<string, TextKey>> = {
  trimmed: 'standing_context.trimmed',
  shortened: 'standing_context.trimmed',
  skipped: 'standing_context.skipped',
  untrusted: 'skills.trust.untrusted',
}

/** What became of it on the way to the agent, where it isn't there as it was written. */
export const leftOutLabel = (state: string): string =>
  Object.hasOwn(states, state) ? translate(states[state]!) : state
