/** Who is in the organization, and who is invited. */
import { type ReactNode, useCallback, useMemo, useState } from 'react'
import { getLocale, translate, translatePlural } from '#renderer/foundation/texts/texts.ts'
import { Button, IconButton } from '#renderer/kit/button/Buttons.tsx'
import { MoreIcon } from '#renderer/kit/icons/icons.ts'
import { Menu, MenuItem } from '#renderer/kit/menu/Menu.tsx'
import { listOrgInvitations, listOrgMembers, withdrawOrgInvitation } from '#renderer/settings/organization/client.ts'
import { useOrganization, useOrgLoad } from '#renderer/settings/organization/context.ts'
import styles from '#renderer/settings/organization/organization.module.css'
import { Refused } from '#renderer/settings/organization/pieces.tsx'
import { ORG_ROLES, type OrgInvitation, type OrgMember } from '#renderer/settings/organization/records.ts'
import { type OrgChange, useOrgChange } from '#renderer/settings/organization/useOrgChange.ts'
import { formatOrgDate, personName, roleLabel } from '#renderer/settings/organization/words.ts'
import { handsFocusInPage } from '#renderer/shell/pieces/settings/handFocus.ts'
import { SettingsSection } from '#renderer/shell/pieces/settings/pageParts.tsx'
import { SettingRow } from '#renderer/shell/pieces/settings/rows.tsx'
import { takeInviteAsk } from './inviteAsk.ts'
import { InviteDialog } from './InviteDialog.tsx'
import { MemberList } from './MemberList.tsx'
import { RemoveDialog } from './RemoveDialog.tsx'

/**
 * The title's count and the sort below both use this test, so a member with any other status is
 * neither counted nor ranked by role.
 */
const isActive = ({ status }: OrgMember) => status === 'active'

/** Those who decide come first, the suspended last. */
function inOrder(members: readonly OrgMember[]): OrgMember[] {
  // One collator serves the whole sort, and it follows the language of the app, so accented names
  // stand where its readers expect them.
  const { compare } = new Intl.Collator(getLocale())
  // An active member gets the place of the role in ORG_ROLES, from 0 to length - 1. Whoever is not
  // active gets length, one past the last role, and so lands behind all who are, whatever role
  // they hold.
  const rank = (member: OrgMember) => (isActive(member) ? ORG_ROLES.indexOf(member.role) : ORG_ROLES.length)
  const nameOf = (member: OrgMember) => personName(member, member.userId)
  // Names are compared when the ranks are equal, because a difference of 0 falls through to the
  // right side. Owners Ada and Cleo share a rank and go by name. toSorted returns a new array,
  // which leaves the loaded one as it was.
  return members.toSorted((a, b) => rank(a) - rank(b) || compare(nameOf(a), nameOf(b)))
}

export function MembersPage(): ReactNode {
  // Comparing with true turns the undefined of a missing organization into false, so nothing about
  // invitations appears then.
  const mayInvite = useOrganization()?.can('org.member.invite') === true
  const members = useOrgLoad(listOrgMembers)
  // React needs the same hooks on every render, so the hook is called regardless and gets null in
  // place of a loader for whoever may not invite.
  const invitations = useOrgLoad(mayInvite ? listOrgInvitations : null)
  // The two functions are taken out of their result objects so that the callback below depends on
  // them alone, not on objects that may change with what was loaded.
  const { reload: readMembers } = members
  const { reload: readInvitations } = invitations
  // Both lists are read again together, and the promise resolves when both reads have. Changes to
  // members or invitations and the invite dialog share this one function.
  const reload = useCallback(() => Promise.all([readMembers(), readInvitations()]), [readMembers, readInvitations])
  const changes = useOrgChange(reload)
  // The function itself is handed over, not its result: React calls it when the state is first set
  // up, not on later renders. It reads the ask and clears it, so the dialog opens by itself for
  // one visit, and a later visit starts closed.
  const [isInviting, setInviting] = useState(takeInviteAsk)
  // Holds the member about whom the remove dialog asks; null keeps that dialog closed.
  const [leaving, setLeaving] = useState<OrgMember | null>(null)

  // Undefined until the members are known. Title and list both test it, so no count of zero shows
  // while loading.
  const all = members.value?.members
  // The empty fallback is made inside the callback. As a dependency it would be a new array on
  // each render and would undo the memo.
  const listed = useMemo(() => inOrder(all ?? []), [all])
  // This is empty both before loading and when nothing is pending. The section below therefore
  // also checks invitations.value, so that it says there are none after an answer has come.
  const open = invitations.value?.invitations.filter(({ status }) => status === 'pending') ?? []
  return (
    <>
      <SettingsSection
        title={all && translatePlural('org.members.count', listed.filter(isActive).length)}
        action={
          mayInvite && (
            <Button variant="primary" data-org-invite="" onClick={() => setInviting(true)}>
              {translate('org.invite.action')}
            </Button>
          )
        }
        below={
          <>
            <Refused refusal={members.refusal} retry={members.reload} />
            <Refused refusal={changes.refusal} />
          </>
        }
      >
        {all && <MemberList members={listed} change={changes.change} onRemove={setLeaving} />}
      </SettingsSection>
      {mayInvite && invitations.value && (
        <SettingsSection title={translate('org.invite.section')}>
          {open.length === 0 && <p className={styles.nothing}>{translate('org.invite.none')}</p>}
          {open.map((invitation) => (
            <InvitationRow key={invitation.id} invitation={invitation} change={changes.change} />
          ))}
        </SettingsSection>
      )}
      {mayInvite && isInviting && <InviteDialog onClose={() => setInviting(false)} reload={reload} />}
      <RemoveDialog member={leaving} change={changes.change} onClose={() => setLeaving(null)} />
    </>
  )
}

function InvitationRow({ invitation, change }: { invitation: OrgInvitation; change: OrgChange['change'] }) {
  const { id, role, expiresAt } = invitation
  // The change function supplies the place, and the row adds the id of its invitation. The promise
  // is dropped on purpose with void, as the page shows a refusal through changes.refusal.
  const withdraw = () => void change((place) => withdrawOrgInvitation(place, id), 'org.invite.withdrawn')
  return (
    <SettingRow
      id={`invitation_${id}`}
      label={translate('org.invite.as', { role: roleLabel(role) })}
      line={expiresAt && translate('org.invite.expires', { date: formatOrgDate(expiresAt) })}
      control={
        <span ref={handsFocusInPage} className={styles.ways}>
          <Menu
            align="end"
            trigger={<IconButton className={styles.more} label={translate('org.invite.more')} icon={<MoreIcon />} />}
          >
            <MenuItem tone="danger" label={translate('org.invite.withdraw')} shortcut="W" onClick={withdraw} />
          </Menu>
        </span>
      }
    />
  )
}
