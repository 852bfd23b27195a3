/*
 * Builds the head of the overview from the organization's name and a line with role, member count
 * and verified domain. Parts that are unknown or missing drop out of that line. The invite button
 * opens no dialog itself: it leaves an ask and goes to the members page, which picks it up.
 */
import type { ReactNode } from 'react'
import { translate, translatePlural } from '#renderer/foundation/texts/texts.ts'
import { Button } from '#renderer/kit/button/Buttons.tsx'
import { listOrgDomains } from '#renderer/settings/organization/client.ts'
import { useOrganization, useOrgLoad } from '#renderer/settings/organization/context.ts'
import { askToInvite } from '#renderer/settings/organization/members/inviteAsk.ts'
import { useGoToOrgPage } from '#renderer/settings/organization/useGoToOrgPage.ts'
import { roleLabel } from '#renderer/settings/organization/words.ts'
import { SettingsPageHeader } from '#renderer/shell/pieces/settings/pageParts.tsx'

interface OverviewHeaderProps {
  titleId: string
  /** Of those who are active; undefined until it is known. */
  memberCount: number | undefined
}

export function OverviewHeader({ titleId, memberCount }: OverviewHeaderProps): ReactNode {
  const { organization, role, can } = useOrganization()!
  const go = useGoToOrgPage()
  // Domains are loaded just for those who may set up sign-in; for others the part stays out.
  const domains = useOrgLoad(can('org.sso.write') ? listOrgDomains : null).value?.domains
  // With several verified domains, the first in the answer is named.
  const verified = domains?.find(({ status }) => status === 'verified')
  // The count is tested against undefined, so a known 0 would still be said.
  const parts = [
    roleLabel(role),
    memberCount !== undefined && translatePlural('org.members.count', memberCount),
    verified && translate('org.domains.verified_short', { domain: verified.domain }),
  ]
  return (
    <SettingsPageHeader
      titleId={titleId}
      title={organization.displayName}
      line={parts.filter(Boolean).join(' · ')}
      action={
        can('org.member.invite') && (
          <Button
            variant="primary"
            onClick={() => {
              // The ask comes before the move, since the members page takes it on its first
              // render.
              askToInvite()
              go('org-members')
            }}
          >
            {translate('org.invite.action')}
          </Button>
        )
      }
    />
  )
}
