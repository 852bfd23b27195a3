/** Finding a setting by any of the words around it. */
import type { Off } from '#core/signal.ts'
import { normalizeSearchText } from '#renderer/foundation/engine/names.ts'
import type { SettingsTarget } from '#renderer/foundation/routes/navigation.ts'
import {
  ORGANIZATION_PAGES,
  type OrganizationPageId,
  type SettingsPageId,
} from '#renderer/foundation/routes/settingsPages.ts'

/** Label, line and section are keys of texts. */
export interface SettingsCatalogRow {
  id: string
  label: string
  line?: string | null
  section: string
  terms?: readonly string[]
  /** The names of what belongs to it, as keys. */
  parts?: readonly string[]
}

export interface SettingsCatalogPage<Row extends SettingsCatalogRow = SettingsCatalogRow> {
  id: SettingsPageId
  rows: readonly Row[]
}

/** What a page adds to the search beside its rows. */
export interface SettingsSearchEntry {
  id: string
  group: string
  groupLabel: string
  label: string
  line: string | null
  terms: readonly string[]
  target: SettingsTarget
}

type Translate = (key: string) => string

/** Tells whether texts hold every word of the query; null for a query without words. */
function matcher(query: string) {
  const words = normalizeSearchText(query).split(' ').filter(Boolean)
  if (words.length === 0) return null
  return (...texts: readonly (string | null | undefined)[]) => {
    const text = normalizeSearchText(texts.join(' '))
    return words.every((word) => text.includes(word))
  }
}

/** The ids of the rows that are found; null while nothing is searched for. */
export function matchSettingsRows<Page extends SettingsCatalogPage>(
  query: string,
  pages: readonly Page[],
  filter: (row: Page['rows'][number], page: Page) => boolean,
  translate: Translate,
): Set<string> | null {
  const holds = matcher(query)
  if (!holds) return null
  const found = pages.flatMap((page) =>
    page.rows.filter((row) => {
      const keys = [row.label, row.line, row.section, `settings.page.${page.id}`, ...(row.parts ?? [])]
      return filter(row, page) && holds(...keys.map((key) => key && translate(key)), ...(row.terms ?? []))
    }),
  )
  return new Set(found.map(({ id }) => id))
}

export function matchSettingsEntries(
  query: string,
  entries: readonly SettingsSearchEntry[],
  translate: Translate,
): SettingsSearchEntry[] {
  const holds = matcher(query)
  return entries.filter(({ label, line, groupLabel, terms }) =>
    holds?.(translate(label), line && translate(line), groupLabel, ...terms),
  )
}

export function matchOrganizationPages(query: string, translate: Translate): OrganizationPageId[] {
  const holds = matcher(query)
  const ids = Object.keys(ORGANIZATION_PAGES) as OrganizationPageId[]
  return ids.filter((id) => holds?.(translate(`org.page.${id}`), ...ORGANIZATION_PAGES[id]))
}

export function countMatchesPerPage(
  rowIds: ReadonlySet<string> | null | undefined,
  pages: readonly SettingsCatalogPage[],
): Map<SettingsPageId, number> {
  const counts = pages.map(({ id, rows }) => [id, rows.filter((row) => rowIds?.has(row.id)).length] as const)
  return new Map(counts.filter(([, count]) => count > 0))
}

const sources = new Map<string, () => readonly SettingsSearchEntry[]>()

/** The provider is asked anew for each search. */
export function registerSettingsSearchSource(key: string, provider: () => readonly SettingsSearchEntry[]): Off {
  sources.set(key, provider)
  return () => {
    if (sources.get(key) === provider) sources.delete(key)
  }
}

export const settingsSearchEntries = (): SettingsSearchEntry[] => [...sources.values()].flatMap((source) => source())
