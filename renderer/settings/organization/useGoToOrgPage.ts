/*
 * Gives a function that opens an organization page in the settings window, naming the current
 * organization if there is one and leaving that key out otherwise.
 */
import type { OrganizationPageId } from '#renderer/foundation/routes/settingsPages.ts'
import { useSettingsWindow } from '#renderer/settings/window/context.ts'
import { useOrganization } from './context.ts'

export function useGoToOrgPage(): (page: OrganizationPageId) => void {
  const { go } = useSettingsWindow()
  const organization = useOrganization()?.organization.id
  return (page) => go({ page, ...(organization && { organization }) })
}
