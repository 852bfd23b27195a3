/*
 * Puts the settings into the shell as a side effect of being imported: their window, their palette
 * items and the organization's actions. The first two sit behind dynamic imports, so their code
 * isn't loaded along with this registration.
 */
import { lazyPart } from '#renderer/foundation/page/lazyPart.ts'
import { fill } from '#renderer/foundation/slots.ts'
import { addActions } from '#renderer/shell/actions/registry.ts'
import { settingsItems } from '#renderer/shell/palette/slots.ts'
import { SettingsSlot } from '#renderer/shell/slots.ts'
import { organizationActions } from './organization/actions.ts'

fill(
  SettingsSlot,
  lazyPart(async () => (await import('./modal/SettingsModal.tsx')).SettingsModal),
)
fill(settingsItems, async (host) => (await import('./catalogue/paletteItems.tsx')).settingsPaletteItems(host))
addActions(organizationActions)
