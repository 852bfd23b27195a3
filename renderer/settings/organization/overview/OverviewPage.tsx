/** The organization at a glance. Each part leads to its page. */
import type { CSSProperties, ReactNode } from 'react'
import { HOST_CAN } from '#renderer/foundation/page/host.ts'
import type { OrganizationPageId } from '#renderer/foundation/routes/settingsPages.ts'
import { formatNumber } from '#renderer/foundation/texts/formats.ts'
import { translate, translatePlural } from '#renderer/foundation/texts/texts.ts'
import { Button } from '#renderer/kit/button/Buttons.tsx'
import { AuditRows } from '#renderer/settings/organization/audit/AuditRows.tsx'
import { membersById } from '#renderer/settings/organization/audit/describe.ts'
import {
  listAuditEvents,
  listOrgInvitations,
  listOrgMembers,
  type OrgPlace,
} from '#renderer/settings/organization/client.ts'
import { useOrganization, useOrgLoad } from '#renderer/settings/organization/context.ts'
import styles from '#renderer/settings/organization/organization.module.css'
import { MemberFace, RoleBadge } from '#renderer/settings/organization/pieces.tsx'
import { ThisComputerRow } from '#renderer/settings/organization/policies/PoliciesPage.tsx'
import {
  connectorPolicySummary,
  internetPolicySummary,
  usePolicySummary,
} from '#renderer/settings/organization/policies/summary.ts'
import { ORG_ROLES } from '#renderer/settings/organization/records.ts'
import { limitOf, percentageOf, requestsOf } from '#renderer/settings/organization/usage/usage.ts'
import { useGoToOrgPage } from '#renderer/settings/organization/useGoToOrgPage.ts'
import { nextResetDate, personName } from '#renderer/settings/organization/words.ts'
import { SettingsSection } from '#renderer/shell/pieces/settings/pageParts.tsx'
import { SettingRow } from '#renderer/shell/pieces/settings/rows.tsx'
import { OverviewHeader } from './OverviewHeader.tsx'

const fewMembers = 6
/**
 * Declared outside the component, so useOrgLoad gets the same function on every render. An arrow
 * written in the component would be a new one each time.
 */
const latestEvents = (place: OrgPlace) => listAuditEvents(place, null, 5)

export function OverviewPage({ titleId }: { titleId: string }): ReactNode {
  // The exclamation mark relies on an organization being there, so this page must be shown within
  // one.
  const { organization, me, can } = useOrganization()!
  const members = useOrgLoad(listOrgMembers).value?.members
  // Without the right to invite there is no loader, and the value stays undefined. The audit
  // events on the next line are held back in the same way.
  const invitations = useOrgLoad(can('org.member.invite') ? listOrgInvitations : null).value?.invitations
  const events = useOrgLoad(can('org.audit.read') ? latestEvents : null).value?.events
  const { connectors, internet, cap } = usePolicySummary()
  // Empty while the members are loading too. Whatever shows a count checks members itself, so that
  // loading does not look like an organization of nobody.
  const active = members?.filter(({ status }) => status === 'active') ?? []
  // Sorting comes before cutting, so owners are among the six even if the answer lists them late.
  // The sort is stable: within a role the order of the answer stays, whereas the members page goes
  // on to sort by name.
  const first = active.toSorted((a, b) => ORG_ROLES.indexOf(a.role) - ORG_ROLES.indexOf(b.role)).slice(0, fewMembers)
  // Null when no limit is set; the limit row below is then left out.
  const limit = limitOf(cap.value)
  const connectorPolicy = connectors.value?.effectivePolicy
  const internetPolicy = internet.value?.effectivePolicy
  // Handed to the rows as locked, which names the organization as the one that decides.
  const setBy = organization.displayName

  // Undefined when the invitations are not known, and 0 when none is pending. The line below keeps
  // the two apart: 0 is said, undefined is not.
  const pending = invitations?.filter(({ status }) => status === 'pending').length
  // Those not active are all members less the active ones, so four members with three active give
  // one suspended. People without the right to invite get neither part, and the line is then
  // empty.
  const memberLine = [
    pending !== undefined && translatePlural('org.overview.invited', pending),
    can('org.member.invite') && members && translatePlural('org.overview.suspended', members.length - active.length),
  ]
  return (
    <>
      <OverviewHeader titleId={titleId} memberCount={members && active.length} />
      <dl className={styles.tally}>
        <Figure
          label={translate('org.overview.members')}
          value={members ? formatNumber(active.length) : '—'}
          line={memberLine.filter(Boolean).join(' · ')}
        />
        {cap.value && <UsageFigure used={requestsOf(cap.value)} limit={limit} />}
      </dl>
      <SettingsSection title={translate('org.page.org-members')} action={<Way to="org-members" />}>
        <ul className={styles.people} data-preview="">
          {first.map((member) => {
            const name = personName(member, member.userId)
            return (
              <li key={member.userId}>
                <MemberFace member={member} size={26} />
                <span className={styles.words}>
                  <span className="cut">{member.userId === me ? translate('org.members.you', { name }) : name}</span>
                </span>
                <RoleBadge member={member} />
              </li>
            )
          })}
        </ul>
      </SettingsSection>
      <SettingsSection
        title={translate('org.overview.policies')}
        action={
          <Way
            to="org-policies"
            label={can('org.policy.write') ? translate('org.overview.edit_policies') : undefined}
          />
        }
      >
        {connectorPolicy && (
          <SettingRow
            id="org_connectors"
            label={translate('org.policy.connectors')}
            line={connectorPolicySummary(connectorPolicy)}
            locked={setBy}
          />
        )}
        {internetPolicy && (
          <SettingRow
            id="org_internet"
            label={translate('org.policy.internet')}
            line={
              internetPolicy.locked
                ? internetPolicySummary(internetPolicy)
                : translate('org.policy.internet.unlocked_line')
            }
            locked={internetPolicy.locked ? setBy : null}
          />
        )}
        {limit !== null && (
          <SettingRow
            id="org_limit"
            label={translate('org.usage.limit')}
            line={translate('org.usage.limit_short', { limit: formatNumber(limit) })}
            locked={setBy}
          />
        )}
        {HOST_CAN.thisComputer && <ThisComputerRow org={setBy} />}
      </SettingsSection>
      {can('org.audit.read') && (
        <SettingsSection title={translate('org.page.org-audit')} action={<Way to="org-audit" />}>
          {events && <AuditRows events={events} members={membersById(members)} />}
        </SettingsSection>
      )}
    </>
  )
}

/**
 * The way from a section to its full page. Without a label it offers to see all, which is what a
 * person who may not edit the policies gets, since the page passes undefined then.
 */
function Way({ to, label }: { to: OrganizationPageId; label?: string | undefined }) {
  const go = useGoToOrgPage()
  return (
    <Button variant="ghost" data-size="compact" data-org-go={to} onClick={() => go(to)}>
      {label ?? translate('org.see_all')}
    </Button>
  )
}

interface FigureProps {
  label: string
  value: string
  /**
   * An empty string is allowed and draws no second line, so callers can join their parts without
   * checking whether any remained.
   */
  line: string
  /**
   * Drawn in the same dd as the value, which lets the usage bar belong to its percentage.
   */
  children?: ReactNode
}

/**
 * Returns a div with a dt and its dd, a grouping that HTML allows directly inside the dl of the
 * page.
 */
const Figure = ({ label, value, line, children }: FigureProps) => (
  <div>
    <dt>{label}</dt>
    <dd>
      {value}
      {children}
    </dd>
    {line && <dd>{line}</dd>}
  </div>
)

/**
 * Shown by the page once the usage is known, so used is a real count here and not a placeholder.
 */
function UsageFigure({ used, limit }: { used: number; limit: number | null }) {
  const label = translate('org.overview.usage')
  // A share needs a limit to be measured against. Without one the plain number of requests is
  // shown, with a line saying that there is no limit.
  if (!limit) return <Figure label={label} value={formatNumber(used)} line={translate('org.usage.no_limit')} />
  // The same number serves as text and as width of the bar, so the two cannot disagree. It reaches
  // the stylesheet as a custom property, which React's CSSProperties type does not know, hence the
  // cast. The bar is hidden from screen readers, as the text already says it.
  const percentage = percentageOf(used, limit)
  return (
    <Figure
      label={label}
      value={`${percentage}%`}
      line={translate('org.overview.usage_line', { date: nextResetDate() })}
    >
      <span aria-hidden className={styles.bar}>
        <span className={styles.fill} style={{ '--filled': `${percentage}%` } as CSSProperties} />
      </span>
    </Figure>
  )
}
