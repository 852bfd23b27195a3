/** The pages of the settings as the palette finds them. */
import { readInterfaceLayout } from '#renderer/foundation/page/host.ts'
import type { HostView } from '#renderer/foundation/state/contexts.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { english } from '#renderer/locales/en/index.ts'
import type { ThingItem } from '#renderer/shell/palette/items.ts'
import { settingsCapabilities } from './needs.ts'
import { SettingsCatalog } from './pages.ts'
import { isPageVisible } from './settingsPage.ts'

export function settingsPaletteItems({ api, state: host }: HostView): ThingItem[] {
  // With a null schema `isRowVisible` skips its check of the Engine's settings, so a page can be
  // offered here although the Engine lacks the setting of its row.
  const facts = settingsCapabilities({ api, host, layout: readInterfaceLayout(), schema: null, config: null })
  // A page needs one visible row to be listed, but its terms come from all its rows. Each string
  // of terms is split at the spaces, so `cookies cache` gives two terms beside the row's id.
  return SettingsCatalog.filter((page) => isPageVisible(page, facts)).map(({ id, icon: Icon, rows }) => ({
    ...{ kind: 'thing', value: `s:${id}`, badge: translate('nav.settings'), mark: <Icon /> },
    label: translate(`settings.page.${id}`),
    english: english[`settings.page.${id}`],
    terms: [id, ...rows.flatMap(({ id: row, terms = [] }) => [row, ...terms.flatMap((words) => words.split(' '))])],
    marks: { 'data-setting-page': id },
    run: ({ s }) => s.openSettings(id),
  }))
}
