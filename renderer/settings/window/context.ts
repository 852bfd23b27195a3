/** What the pages of the settings share. Whoever draws one reads it here, and asks `visible` before each row. */
import { createContext, useContext } from 'react'
import type { HostApi } from '#core/bridge/hostApi.ts'
import type { EngineConfig, SettingsSchemaRow } from '#core/engine/settings.ts'
import type { HostState } from '#core/records/hostState.ts'
import type { Providers } from '#renderer/foundation/engine/providers.ts'
import type { OrganizationPageId } from '#renderer/foundation/routes/settingsPages.ts'
import type { SettingsPage } from '#renderer/settings/catalogue/settingsPage.ts'

/** A page, or a row of one. */
export type SettingsGoal =
  | SettingsPage['id']
  | { page: SettingsPage['id']; row?: string; project?: string }
  | { page: OrganizationPageId; organization?: string }

export interface SettingsWindow {
  api: HostApi
  host: HostState
  /** The Engine answers. */
  ready: boolean
  /** What follows of the Engine has been read since it answers. */
  settled: boolean
  /** These keep their last values while the Engine is away; null is what could not be read. */
  schema: readonly SettingsSchemaRow[] | null
  config: EngineConfig | null
  providers: Providers | null
  /** Reads them again. */
  reload(): void
  /** Whether a row shows now: it has something to set, and the search, if there is one, has found it. */
  visible(row: string): boolean
  /** The rows that the search has found; null without a search. */
  matches: ReadonlySet<string> | null
  /** The row that the address names. */
  targetRow: string | null
  /** The key of the project that the address names. */
  activeProjectKey: string | null
  /** To another page of the settings. Out of them leads `navigateTo`. */
  go(goal: SettingsGoal): void
}

export const SettingsContext = createContext<SettingsWindow | null>(null)

export function useSettingsWindow(): SettingsWindow {
  const settings = useContext(SettingsContext)
  if (!settings) throw new Error('Settings outside its window')
  return settings
}
