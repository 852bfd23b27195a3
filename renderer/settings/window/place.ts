/** Where in the settings the address leads. */
import { useEffect, useState } from 'react'
import { HOST_CAN } from '#renderer/foundation/page/host.ts'
import { subscribeHash } from '#renderer/foundation/routes/hash.ts'
import { currentRoute } from '#renderer/foundation/routes/navigation.ts'
import { isOrganizationPage, type OrganizationPageId } from '#renderer/foundation/routes/settingsPages.ts'
import { SettingsCatalog } from '#renderer/settings/catalogue/pages.ts'
import type { SettingsPage } from '#renderer/settings/catalogue/settingsPage.ts'

export interface SettingsPlace {
  /** Null: the settings as such. */
  page: SettingsPage['id'] | OrganizationPageId | null
  row: string | null
  /** The key of the project whose settings these are. */
  project: string | null
  /** The organization that the address names. */
  organization: string | null
}

const nowhere: SettingsPlace = { page: null, row: null, project: null, organization: null }

/** A page that isn't there leads to the settings as such. */
export function readSettingsRoute(): SettingsPlace {
  const route = currentRoute()
  if (route.kind !== 'settings') return nowhere
  const { row = null, project = null, organization = null } = route
  const { page } = route
  if (HOST_CAN.platform && page && isOrganizationPage(page)) return { page, row, project, organization }
  return { page: SettingsCatalog.find(({ id }) => id === page)?.id ?? null, row, project, organization: null }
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
