/*
 * Draws one member at a given height in the list, with a menu of what the signed-in person may do
 * about them. The rights come from the organization's context and decide first whether there is a
 * menu at all, then which entries it has. The menu is mounted only after the pointer or the focus
 * has reached the row, and stays from then on. A new role is sent from here through `change`,
 * while removing and leaving are merely passed up through `onRemove`.
 */
import { memo, type MouseEvent, type ReactNode, useState } from 'react'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { useLocale } from '#renderer/foundation/texts/useLocale.tsx'
import { IconButton } from '#renderer/kit/button/Buttons.tsx'
import { CheckIcon, MoreIcon } from '#renderer/kit/icons/icons.ts'
import { Menu, MenuDivider, MenuItem, Submenu } from '#renderer/kit/menu/Menu.tsx'
import { menuClasses as look } from '#renderer/kit/menu/menuClasses.ts'
import { setOrgMemberRole } from '#renderer/settings/organization/client.ts'
import { useOrganization } from '#renderer/settings/organization/context.ts'
import styles from '#renderer/settings/organization/organization.module.css'
import { MemberFace, RoleBadge } from '#renderer/settings/organization/pieces.tsx'
import { ORG_ROLES, type OrgMember } from '#renderer/settings/organization/records.ts'
import type { OrgChange } from '#renderer/settings/organization/useOrgChange.ts'
import { formatOrgDate, personName, roleLabel } from '#renderer/settings/organization/words.ts'
import { handsFocusInPage } from '#renderer/shell/pieces/settings/handFocus.ts'

interface MemberRowProps {
  member: OrgMember
  /** In px, from the top of the list. */
  top: number
  /** Which one of how many it is: not all of them are on the page. */
  place: number
  /**
   * The length of the whole list, which assistive technology can't count by itself when only some
   * rows exist.
   */
  of: number
  /**
   * `memo` compares props by identity, so this and `onRemove` should be the same functions from
   * render to render. Otherwise every row is drawn again each time.
   */
  change: OrgChange['change']
  /** The person asks to remove somebody, or to leave. */
  onRemove(member: OrgMember): void
}

/** Its menu comes when somebody gets near: that is what takes longest to draw. */
export const MemberRow = memo(function MemberRow(props: MemberRowProps): ReactNode {
  const { member, top, place, of, change, onRemove } = props
  // The result isn't used. Since `memo` skips a row whose props are the same, a change of language
  // has to reach it through this hook.
  useLocale()
  const org = useOrganization()
  // Without hover, as on a touch screen, nobody can come near first, so the menu is there from the
  // start.
  const [isNear, setNear] = useState(() => !matchMedia('(hover: hover)').matches)
  const [isOpen, setOpen] = useState(false)
  const { userId, role, status, joinedAt } = member
  const name = personName(member, userId)
  const isSelf = userId === org?.me
  const isActive = status === 'active'
  // For a suspended member this is false whatever the capability. As leaving needs an active
  // member as well, such a row has no menu.
  const may = (capability: Parameters<NonNullable<typeof org>['can']>[0]) => isActive && org?.can(capability) === true
  const mayChange = may('org.member.role.write')
  // To remove an owner takes the right to change roles as well. With 'org.member.remove' alone, a
  // person can remove a 'member' but not an 'owner'.
  const mayRemove = !isSelf && may('org.member.remove') && (role !== 'owner' || mayChange)
  // Leaving needs no capability. It excludes `mayRemove`, so the last entry of the menu is either
  // the one or the other.
  const mayLeave = isSelf && isActive
  const hasMenu = mayChange || mayRemove || mayLeave

  // A right click may come before the menu is mounted, so it needs both: near, to have it drawn,
  // and open, to have it unfolded at once. `preventDefault` keeps the browser's own menu away.
  function openHere(event: MouseEvent) {
    event.preventDefault()
    setNear(true)
    setOpen(true)
  }
  const comeNear = () => setNear(true)
  // The label that is read aloud: the role, or for anybody not active that they are suspended,
  // whatever their role.
  const state = isActive ? roleLabel(role) : translate('org.suspended')
  return (
    <li
      ref={handsFocusInPage}
      tabIndex={hasMenu ? 0 : undefined}
      aria-label={`${name}, ${state}`}
      className={styles.member}
      aria-posinset={place}
      aria-setsize={of}
      style={{ top }}
      data-org-member={userId}
      data-suspended={isActive ? undefined : ''}
      data-ring="inside"
      {...(hasMenu && { onPointerEnter: comeNear, onFocus: comeNear, onContextMenu: openHere })}
    >
      <MemberFace member={member} size={28} />
      <span className={styles.words}>
        <span className="cut">{isSelf ? translate('org.members.you', { name }) : name}</span>
        {joinedAt && <small>{translate('org.members.joined', { date: formatOrgDate(joinedAt) })}</small>}
      </span>
      <RoleBadge member={member} />
      {hasMenu && isNear && (
        <Menu
          align="end"
          open={isOpen}
          onOpenChange={setOpen}
          trigger={
            <IconButton className={styles.more} label={translate('org.members.more', { name })} icon={<MoreIcon />} />
          }
        >
          {mayChange && (
            <Submenu label={translate('org.members.change_role')} shortcut="R">
              {ORG_ROLES.map((next) => (
                <MenuItem
                  key={next}
                  icon={<span className={look.check}>{next === role && <CheckIcon />}</span>}
                  label={roleLabel(next)}
                  aria-current={next === role ? 'true' : undefined}
                  onClick={() => {
                    // The current role stays in the list with its check mark, but choosing it
                    // sends nothing.
                    if (next === role) return
                    const values = { name, role: roleLabel(next) }
                    // The row goes on showing the old role until a new `member` comes in from
                    // above.
                    void change((place) => setOrgMemberRole(place, userId, next), 'org.members.now', values)
                  }}
                />
              ))}
            </Submenu>
          )}
          {mayChange && (mayRemove || mayLeave) && <MenuDivider />}
          {(mayRemove || mayLeave) && (
            <MenuItem
              tone="danger"
              label={`${translate(mayLeave ? 'org.members.leave' : 'org.members.remove')}…`}
              onClick={() => onRemove(member)}
            />
          )}
        </Menu>
      )}
    </li>
  )
})
