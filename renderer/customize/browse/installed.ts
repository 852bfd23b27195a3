/** What can be done with an offer, by what of it is there already. */
import type { PluginRecord } from '#core/engine/plugins.ts'
import { pluginReviewState } from '#renderer/apps/records/plugins.ts'
import { isComputerUse } from '#renderer/customize/plugins/features/computerUse.ts'
import type { MarketplaceCandidate } from './candidates.ts'
import { isNewerVersion } from '#core/versionOrder.ts'

export type CandidateStep =
  | { kind: 'built_in' | 'in_settings' | 'install' | 'unsupported' }
  | { kind: 'update' | 'review' | 'open'; plugin: string }

export const installedOf = ({ candidate }: MarketplaceCandidate, plugins: readonly PluginRecord[] | null) =>
  plugins?.find(({ name }) => name === candidate.existing_plugin?.name)

export function nextStep(
  entry: MarketplaceCandidate,
  plugins: readonly PluginRecord[] | null,
  builtinPluginIds: readonly string[],
): CandidateStep {
  const { name, version, install, existing_plugin: existing } = entry.candidate
  // Whoever offers one of this name, the application keeps its own there.
  if (isComputerUse(entry.candidate) && builtinPluginIds.includes(name)) return { kind: 'in_settings' }
  if (!existing) {
    if (builtinPluginIds.includes(name)) return { kind: 'built_in' }
    return { kind: install.installable ? 'install' : 'unsupported' }
  }
  // The list of the plugins is newer than that of the catalogs.
  const installed = installedOf(entry, plugins)
  const { scope, version: held } = installed ?? existing
  const plugin = existing.name
  if (scope === 'user' && held && isNewerVersion(version, held)) return { kind: 'update', plugin }
  const state = installed && pluginReviewState(installed)
  return { kind: state && state !== 'not_supported' ? 'review' : 'open', plugin }
}

/** Why it can't be installed, if it says so. */
export const reasonAgainst = ({ candidate }: MarketplaceCandidate): string | null =>
  candidate.existing_plugin || candidate.install.installable ? null : (candidate.install.reason ?? null)
