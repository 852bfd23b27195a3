/** What the pages of an organization have in common. */
import type { ReactNode } from 'react'
import type { PlatformRefusal } from '#renderer/foundation/cloud/call.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { Notice } from '#renderer/kit/layout/pieces/Notice.tsx'
import { Avatar } from '#renderer/kit/styled/avatar/Avatar.tsx'
import { handsFocusInPage } from '#renderer/shell/pieces/settings/handFocus.ts'
import styles from './organization.module.css'
import type { OrgMember } from './records.ts'
import { initialsOf, orgRefusalText, personName, roleLabel } from './words.ts'

/** Filled dots may decide, rings may not, a square is suspended. */
export function RoleBadge({ member: { role, status } }: { member: OrgMember }): ReactNode {
  // Any status but exactly 'active' counts as suspended here and hides the role: an owner whose
  // status is 'suspended' gets the mark and the text of a suspended person, not those of an owner.
  const isActive = status === 'active'
  return (
    <span className={styles.role} data-role={isActive ? role : 'suspended'}>
      {isActive ? roleLabel(role) : translate('org.suspended')}
    </span>
  )
}

/**
 * The picture is decorative, so whoever places it has to show the name as text beside it.
 */
export function MemberFace({ member, size }: { member: OrgMember; size: number }): ReactNode {
  // One name feeds both the avatar and its initials, so the two can't disagree.
  const name = personName(member, member.userId)
  return (
    <Avatar name={name} id={member.userId} size={size} decorative>
      {initialsOf(name)}
    </Avatar>
  )
}

/** `retry`: for what could not be read. */
export function Refused({ refusal, retry }: { refusal: PlatformRefusal | null; retry?: () => void }): ReactNode {
  if (!refusal) return null
  // Passing `retry` decides two things at once: the notice becomes a warning and gets a button.
  // Without it `action` is undefined, and the spread below adds no `action` prop at all.
  const action = retry && { label: translate('action.try_again'), onPress: retry }
  return (
    <div ref={handsFocusInPage}>
      <Notice tone={retry ? 'warning' : 'error'} title={orgRefusalText(refusal)} {...(action && { action })} />
    </div>
  )
}
