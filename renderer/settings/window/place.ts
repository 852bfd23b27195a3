/** Where in the settings the address leads. */
import { useEffect, useState } from 'react'
import { subscribeHash } from '#renderer/foundation/routes/hash.ts'
import { currentRoute } from '#renderer/foundation/routes/navigation.ts'
import { SettingsCatalog } from '#renderer/settings/catalogue/pages.ts'
import type { SettingsPage } from '#renderer/settings/catalogue/settingsPage.ts'

export interface SettingsPlace {
  /** Null: the settings as such. */
  page: SettingsPage['id'] | null
  row: string | null
  /** The key of the project whose settings these are. */
  project: string | null
}

/** A page that isn't there leads to the settings as such. */
export function readSettingsRoute(): SettingsPlace {
  const route = currentRoute()
  if (route.kind !== 'settings') return { page: null, row: null, project: null }
  const page = SettingsCatalog.find(({ id }) => id === route.page)?.id ?? null
  return { page, row: route.row ?? null, project: route.project ?? null }
}

/** Another object after each move. */
export function useSettingsPlace(onMove: () => void): SettingsPlace {
  const [place, setPlace] = useState(readSettingsRoute)
  useEffect(
    () =>
      subscribeHash(() => {
        onMove()
        setPlace(readSettingsRoute())
      }),
    [onMove],
  )
  return place
}
