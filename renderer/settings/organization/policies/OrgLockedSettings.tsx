/** What the organization has decided, on the pages where a person would decide it. */
import type { ReactNode } from 'react'
import { formatNumber } from '#renderer/foundation/texts/formats.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { loadConnectorPolicy, loadInternetPolicy, loadUsageCap } from '#renderer/settings/organization/client.ts'
import { useOrganization, useOrgLoad } from '#renderer/settings/organization/context.ts'
import { nextResetDate } from '#renderer/settings/organization/words.ts'
import { SettingsSection } from '#renderer/shell/pieces/settings/pageParts.tsx'
import { SettingRow } from '#renderer/shell/pieces/settings/rows.tsx'
import { connectorPolicySummary, internetPolicySummary, isRestrictiveConnectorPolicy } from './summary.ts'

/**
 * Each place shows one policy: tools the connectors, environments the internet access, account the
 * monthly limit.
 */
type Place = 'tools' | 'environments' | 'account'

/** Nothing without an organization, or when it leaves this to each person. */
export const OrgLockedSettings = ({ page }: { page: Place }): ReactNode => useOrganization() && <Locked page={page} />

/**
 * Rendered by `OrgLockedSettings` alone, which has checked that there is an organization. The
 * non-null assertions here and in `useLockedRow` rest on that.
 */
function Locked({ page }: { page: Place }) {
  const row = useLockedRow(page)
  const { displayName } = useOrganization()!.organization
  return (
    row && (
      <SettingsSection>
        <SettingRow {...row} locked={displayName} />
      </SettingsSection>
    )
  )
}

/**
 * Gives the row for a page, or null when there is nothing to show. The three loads are hooks and
 * have to run on each render in the same order, so a page that doesn't need one passes null
 * instead of skipping the call.
 */
function useLockedRow(page: Place): { id: string; label: string; line: string } | null {
  const mayReadLimit = useOrganization()!.can('org.billing.read')
  const connectors = useOrgLoad(page === 'tools' ? loadConnectorPolicy : null)
  const internet = useOrgLoad(page === 'environments' ? loadInternetPolicy : null)
  // The limit is asked for only on the account page and only for those who may read billing. For
  // others `cap` has no value to show, and the row stays away.
  const cap = useOrgLoad(page === 'account' && mayReadLimit ? loadUsageCap : null)
  if (page === 'tools') {
    // Until the policy has been read this is undefined, and no row is shown rather than a wrong
    // one.
    const policy = connectors.value?.effectivePolicy
    // A policy that allows any connector and any other server restricts nobody, so it isn't worth
    // a row.
    if (!policy || !isRestrictiveConnectorPolicy(policy)) return null
    const line = translate('common.pair', { a: connectorPolicySummary(policy), b: translate('org.policy.cloud_only') })
    return { id: 'org_connectors', label: translate('org.policy.connectors'), line }
  }
  if (page === 'environments') {
    const policy = internet.value?.effectivePolicy
    // An unlocked policy leaves the choice to each person, so the page mustn't claim that the
    // organization has decided.
    if (!policy?.locked) return null
    return { id: 'org_internet', label: translate('org.policy.internet'), line: internetPolicySummary(policy) }
  }
  // Either level can be null: `cap` when there is none, and the limit inside it when none is set.
  const limit = cap.value?.cap?.monthlyRequestLimit
  if (!limit) return null
  const line = translate('org.usage.limit_line', { limit: formatNumber(limit), date: nextResetDate() })
  return { id: 'org_limit', label: translate('org.usage.limit'), line }
}

/** On the rows of this computer. */
export function OrgNotManagedNote({ className }: { className?: string | undefined }): ReactNode {
  // Undefined without an organization, in which case nothing is rendered.
  const org = useOrganization()?.organization.displayName
  return org && <p className={className}>{translate('org.not_managed', { org })}</p>
}
