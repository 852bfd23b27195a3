/** The people of the open conversation, each with what this person may do about them. */
import type { ReactNode } from 'react'
import { activeComposer } from '#renderer/foundation/kept/composer.ts'
import { openGroupDialog } from '#renderer/foundation/state/shared/groups.ts'
import { useConversationPart } from '#renderer/foundation/state/useConversation.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { useLocale } from '#renderer/foundation/texts/useLocale.tsx'
import type { PersonView } from '#renderer/foundation/thread/types.ts'
import { IconButton } from '#renderer/kit/button/Buttons.tsx'
import { isApplePlatform } from '#renderer/kit/core/page/dom.ts'
import { afterTask } from '#renderer/kit/core/page/timing.ts'
import { MoreIcon } from '#renderer/kit/icons/icons.ts'
import { ContextMenu, Menu, MenuCheckboxItem, MenuDivider, MenuItem, Submenu } from '#renderer/kit/menu/Menu.tsx'
import { Avatar } from '#renderer/kit/styled/avatar/Avatar.tsx'
import { useToastManager } from '#renderer/kit/toast/toastManager.ts'
import { INVITE_ROLES, type InviteRole } from './invites.ts'
import styles from './people.module.css'
import { usePresentPeople } from './presence.ts'
import { conversationRole } from './role.ts'

/**
 * Presence is read once for the whole list and matched to the rows by id, so a person without a
 * presence entry counts as not here. While `people` is absent the list is drawn empty.
 */
export function GroupPeopleList(): ReactNode {
  useLocale()
  const people = useConversationPart(({ view }) => view.people)
  const present = usePresentPeople(useConversationPart(({ meta }) => meta.conversationId))
  return (
    <ul className={styles.people} data-people="">
      {people?.map((person) => (
        <li key={person.id}>
          <GroupPersonRow person={person} here={present.some(({ id }) => id === person.id)} />
        </li>
      ))}
    </ul>
  )
}

interface GroupPersonRowProps {
  person: PersonView
  /** They look at the conversation now. */
  here: boolean
}

function GroupPersonRow({ person, here }: GroupPersonRowProps) {
  const { id, name, role, roleWord, you } = person
  const own = useConversationPart(conversationRole)
  // `mention` and `manage` need somebody else's row and `leave` needs one's own, so a row never
  // offers both sorts. A member who looks at another member gets `mention` alone, an owner gets
  // `mention` and `manage` there, and an owner on another owner's row is back to `mention`.
  // Members may leave from their own row, while an owner's own row offers nothing. With `own` null
  // all three are false.
  const can = {
    mention: !you && own !== null && own !== 'viewer',
    manage: !you && own === 'owner' && role !== 'owner',
    leave: you && own !== null && own !== 'owner',
  }
  // One flag decides the tab stop, the menu button and the context menu together, so a row that
  // can be focused has something to open.
  const canAct = can.mention || can.manage || can.leave
  // `filter(Boolean)` drops an empty role word and the `false` that stands for not being here. A
  // name 'Bo' with the role word 'Member' reads 'Bo, Member', and the word for being here is added
  // as a third part.
  const label = [name, roleWord, here && translate('groups.here')].filter(Boolean).join(', ')
  const row = (
    // biome-ignore lint/a11y/useSemanticElements: no group of form fields
    <div
      role="group"
      aria-label={label}
      tabIndex={canAct ? 0 : undefined}
      className={styles.person}
      data-person={id}
      data-here={here || undefined}
    >
      <PersonAvatar id={id} name={name} here={here} />
      <bdi className="cut">{name}</bdi>
      <span className={styles.role}>{roleWord}</span>
      {canAct && (
        <Menu
          align="end"
          trigger={
            <IconButton
              label={translate('people.actions', { name })}
              icon={<MoreIcon />}
              data-size="compact"
              data-person-menu={id}
            />
          }
        >
          <PersonMenu person={person} can={can} />
        </Menu>
      )}
    </div>
  )
  // The button and the context menu show the same `PersonMenu` with the same rights. A row without
  // rights is returned bare, so that no empty menu can open on it.
  return canAct ? <ContextMenu menu={<PersonMenu person={person} can={can} />}>{row}</ContextMenu> : row
}

interface PersonMenuProps {
  person: PersonView
  /**
   * Worked out by `GroupPersonRow`. The menu draws what is granted here and doesn't check the
   * roles again.
   */
  can: { mention: boolean; manage: boolean; leave: boolean }
}

function PersonMenu({ person: { id, name, role }, can }: PersonMenuProps) {
  const commands = useConversationPart(({ commands }) => commands)
  const conversationId = useConversationPart(({ meta }) => meta.conversationId)
  const toasts = useToastManager()

  // Choosing the role that the person already has ends here without a request. The check mark
  // follows `role` from the conversation and not the click, so it moves once the people there have
  // changed. A toast appears when the outcome isn't 'done' and brings a message with it.
  async function changeRole(next: InviteRole) {
    if (next === role || !commands) return
    const { kind, message } = await commands.changeRole(id, next)
    if (kind !== 'done' && message) toasts.add({ title: message })
  }
  // A dialog takes the focus only after the menu has given it back.
  const ask = (request: Parameters<typeof openGroupDialog>[0]) => afterTask(() => openGroupDialog(request))

  return (
    <>
      {can.mention && (
        <MenuItem
          label={translate('menu.mention')}
          shortcut="M"
          onClick={() => afterTask(() => activeComposer()?.insert(`@${name} `))}
        />
      )}
      {can.manage && (
        <>
          <Submenu label={translate('menu.change_role')} shortcut="R">
            {INVITE_ROLES.map((one) => (
              <MenuCheckboxItem
                key={one}
                label={translate(`role.${one}`)}
                checked={one === role}
                onCheckedChange={() => void changeRole(one)}
                closeOnClick
                data-role-choice={one}
              />
            ))}
          </Submenu>
          <MenuDivider />
          <MenuItem
            tone="danger"
            label={translate('groups.remove')}
            shortcut={isApplePlatform() ? '⌘⌫' : 'Ctrl+⌫'}
            data-menu-remove=""
            onClick={() => ask({ kind: 'remove', conversationId: conversationId!, personId: id, name })}
          />
        </>
      )}
      {can.leave && (
        <MenuItem
          tone="danger"
          label={translate('groups.leave')}
          shortcut="L"
          data-menu-leave=""
          onClick={() => ask({ kind: 'leave', conversationId: conversationId! })}
        />
      )}
    </>
  )
}

interface PersonAvatarProps {
  id: string
  name: string
  here: boolean
  size?: number
}

/**
 * The picture is decorative because the row already gives the name as text and in its label.
 * `data-here` becomes undefined rather than false, which leaves the attribute out of the page.
 */
const PersonAvatar = ({ id, name, here, size = 20 }: PersonAvatarProps) => (
  <span className={styles.face} data-here={here || undefined}>
    <Avatar id={id} name={name} size={size} decorative />
  </span>
)
