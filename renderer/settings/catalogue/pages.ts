/** All pages of the settings that there are, in their order. */
import { SETTINGS_PAGES as order } from '#renderer/foundation/routes/settingsPages.ts'
import type { SettingsPage, SettingsRow } from './settingsPage.ts'

const files = import.meta.glob<SettingsPage>('#renderer/settings/*/page.ts', { eager: true, import: 'default' })

/**
 * Keyed by the id that the page gives itself, so the name of its folder doesn't matter.
 */
const found = new Map(Object.values(files).map((page) => [page.id, page]))

/**
 * The order comes from the list of routes, not from the file search. An id without a page, or a
 * page without `load`, is left out.
 */
export const SettingsCatalog: readonly SettingsPage[] = order.flatMap((id) => {
  const page = found.get(id)
  return page?.Component ? [page] : []
})

/**
 * One map for the rows of all pages, so row ids must differ between pages too: of two equal ones
 * the later wins.
 */
const places = new Map(SettingsCatalog.flatMap((page) => page.rows.map((row) => [row.id, { row, page }] as const)))

export const findSettingsRow = (id: string): { row: SettingsRow; page: SettingsPage } | undefined => places.get(id)
