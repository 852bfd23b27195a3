/** A page of the organization: its heading, or why there is none. */
import { type ComponentType, type ReactNode, useEffect, useId } from 'react'
import { currentRoute, navigateTo } from '#renderer/foundation/routes/navigation.ts'
import type { OrganizationPageId } from '#renderer/foundation/routes/settingsPages.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { useLocale } from '#renderer/foundation/texts/useLocale.tsx'
import { Skeleton } from '#renderer/kit/layout/pieces/Skeleton.tsx'
import { Notice } from '#renderer/kit/layout/pieces/Notice.tsx'
import { SignInNotice } from '#renderer/settings/account/SignInNotice.tsx'
import { handsFocusInPage } from '#renderer/shell/pieces/settings/handFocus.ts'
import { SettingsPageHeader } from '#renderer/shell/pieces/settings/pageParts.tsx'
import { AuditPage } from './audit/AuditPage.tsx'
import { useOrganizationState } from './context.ts'
import { SignInPage } from './domains/SignInPage.tsx'
import { MembersPage } from './members/MembersPage.tsx'
import { OverviewPage } from './overview/OverviewPage.tsx'
import { PoliciesPage } from './policies/PoliciesPage.tsx'
import { UsagePage } from './usage/UsagePage.tsx'
import styles from './organization.module.css'

/** The overview has a heading of its own. */
const bodies: Record<OrganizationPageId, ComponentType<{ titleId: string }>> = {
  'org-overview': OverviewPage,
  'org-members': MembersPage,
  'org-sign-in': SignInPage,
  'org-policies': PoliciesPage,
  'org-audit': AuditPage,
  'org-usage': UsagePage,
}

interface OrganizationPageProps {
  page: OrganizationPageId
  /** The one that the address names. */
  selected: string | null
}

export function OrganizationPage({ page, selected }: OrganizationPageProps): ReactNode {
  useLocale()
  const { context } = useOrganizationState()
  const titleId = useId()
  const id = context?.organization.id
  useEffect(() => {
    const route = currentRoute()
    if (id && selected === null && route.kind === 'settings' && route.page === page && !route.organization)
      navigateTo({ ...route, organization: id }, true)
  }, [id, page, selected])
  if (!context) return <Nothing isSelected={selected !== null} />

  const Body = bodies[page]
  const { displayName: org } = context.organization
  return (
    <article aria-labelledby={titleId} data-org-page={page}>
      {page !== 'org-overview' && (
        <SettingsPageHeader
          titleId={titleId}
          title={translate(`org.page.${page}`)}
          line={translate(`org.page.${page}.line`, { org })}
        />
      )}
      <Body titleId={titleId} />
    </article>
  )
}

function Nothing({ isSelected }: { isSelected: boolean }) {
  const { state, retry } = useOrganizationState()
  if (state === 'loading') {
    return (
      <article aria-busy data-org-loading="" className={styles.coming}>
        <span role="status" className="unseen">
          {translate('composer.menu_loading')}
        </span>
        <Skeleton shape="text" lines={2} width="40%" delay={150} />
        <Skeleton height={88} delay={150} />
        <Skeleton height={120} delay={150} />
      </article>
    )
  }
  return (
    <article ref={handsFocusInPage} data-org-none={state}>
      {state === 'signed_out' ? (
        <SignInNotice title={translate('org.signed_out')} />
      ) : state === 'unread' ? (
        <Notice title={translate('org.unread')} action={{ label: translate('action.try_again'), onPress: retry }} />
      ) : isSelected ? (
        <Notice
          title={translate('org.scope_unavailable')}
          action={{
            label: translate('org.action.open'),
            onPress: () => navigateTo({ kind: 'settings', page: 'org-overview' }, true),
          }}
        />
      ) : (
        <Notice title={translate('org.none')} action={{ label: translate('action.try_again'), onPress: retry }} />
      )}
    </article>
  )
}
