/*
 * Words a skill's scope for its chip. A scope it doesn't know reads as global, and a plugin is
 * named only where its name is given.
 */
import { translate } from '#renderer/foundation/texts/texts.ts'

/** Whose a skill is. */
export function skillScopeLabel(scope: string, plugin?: string | null): string {
  if (scope === 'project') return translate('settings.project.scope.project')
  if (scope === 'built_in') return translate('plugins.built_in')
  if (scope !== 'plugin') return translate('settings.project.scope.global')
  return plugin
    ? translate('settings.project.scope.plugin_named', { name: plugin })
    : translate('settings.project.scope.plugin')
}
