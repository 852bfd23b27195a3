/** The ways to an organization from the palette. */
import type { OrganizationPageId } from '#renderer/foundation/routes/settingsPages.ts'
import type { Action } from '#renderer/shell/actions/types.ts'
import { SettingsSlot } from '#renderer/shell/slots.ts'

const at = (
  page: OrganizationPageId,
): Pick<Action<'app'>, 'on' | 'group' | 'leadsAway' | 'opens' | 'when' | 'run'> => ({
  ...{ on: ['app'], group: 3, leadsAway: true, opens: SettingsSlot },
  when: ({ signedIn }) => signedIn,
  run: ({ s }) => s.openSettings(page),
})

export const organizationActions: Action<'app'>[] = [
  { ...at('org-overview'), id: 'organization.open', label: 'org.action.open' },
  { ...at('org-members'), id: 'organization.members', label: 'org.action.members' },
  { ...at('org-policies'), id: 'organization.policies', label: 'org.action.policies' },
  { ...at('org-audit'), id: 'organization.audit', label: 'org.action.audit' },
]
