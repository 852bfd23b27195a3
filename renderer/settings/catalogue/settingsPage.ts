/**
 * How a page of the settings presents itself: `page.ts` in a folder of its own here, with `export default settingsPage(…)`.
 * Rail, search and links know a row from there, so a row is added to it when what it sets works.
 */
import type { ComponentType } from 'react'
import { lazyPart } from '#renderer/foundation/page/lazyPart.ts'
import type { SETTINGS_PAGES } from '#renderer/foundation/routes/settingsPages.ts'
import type { Icon } from '#renderer/kit/icons/icons.ts'
import type { TextKey } from '#renderer/locales/en/index.ts'
import type { SettingsCatalogPage, SettingsCatalogRow } from '#renderer/shell/pieces/settings/search.ts'
import { meetsNeed, type Need, type SettingsCapabilities } from './needs.ts'
import { SettingsPageSkeleton } from './SettingsPageSkeleton.tsx'

interface RowFacts {
  /** What else it is searched by, in any order. */
  terms: string
  /** Names of what shows with it and has no row of its own here: they find it too. */
  parts?: readonly TextKey[]
  /** Without: "settings.row." and its id. */
  label?: TextKey
  /** Without: the same and ".line". Null: none. */
  line?: TextKey | null
  needs?: readonly Need[]
  /** What only this row asks for. */
  when?(facts: SettingsCapabilities): boolean
  /** The Engine's setting that it changes. An Engine that has none of that name has no such row. */
  setting?: string
  /** It stands in the page's `AdvancedSettings`, which open for it. */
  advanced?: true
}

export type SettingsRow = SettingsCatalogRow & Omit<RowFacts, 'terms' | 'label' | 'line'>

export interface SettingsPage extends SettingsCatalogPage<SettingsRow> {
  id: (typeof SETTINGS_PAGES)[number]
  icon: Icon
  /** All of its rows need these. */
  needs: readonly Need[]
  /** It draws its heading itself. */
  ownHeader: boolean
  Component: LatePage | null
}

type LatePage = ComponentType & { load(): Promise<void> }

interface PageFacts extends Partial<Pick<SettingsPage, 'needs' | 'ownHeader'>> {
  icon: Icon
  /** The page, which takes no properties: `useSettingsWindow` has all there is. Without it nothing leads there. */
  load?(): Promise<ComponentType>
  /** By the key of their heading, in the order in which they show. */
  rows: { [Section in TextKey]?: Record<string, RowFacts> }
}

export function settingsPage(id: SettingsPage['id'], { rows, load, ...facts }: PageFacts): SettingsPage {
  const list = Object.entries(rows).flatMap(([section, own]) =>
    Object.entries(own).map(([row, { terms, label, line, ...more }]) => ({
      ...more,
      id: row,
      label: label ?? `settings.row.${row}`,
      line: line === undefined ? `settings.row.${row}.line` : line,
      section,
      terms: [terms],
    })),
  )
  const Component = load ? lazyPart(load, SettingsPageSkeleton) : null
  return { id, needs: [], ownHeader: false, ...facts, rows: list, Component }
}

export function isRowVisible(row: SettingsRow, page: SettingsPage, facts: SettingsCapabilities): boolean {
  const { setting, when } = row
  if (setting && facts.schema && !facts.schema.some(({ key }) => key === setting)) return false
  if (when && !when(facts)) return false
  return [...page.needs, ...(row.needs ?? [])].every((need) => meetsNeed(need, facts))
}

export const isPageVisible = (page: SettingsPage, facts: SettingsCapabilities): boolean =>
  page.rows.some((row) => isRowVisible(row, page, facts))
