/*
 * Splits the places that this window can open into rows in the sidebar and entries in a menu. What
 * is available comes from one hook and what the person keeps from another, and both are joined
 * anew on each render. The menu also leads to the dialog that changes the choice, and that dialog
 * gets all available places, not only those in the menu.
 */
import { useState } from 'react'
import { lazyPart } from '#renderer/foundation/page/lazyPart.ts'
import { HOST_CAN } from '#renderer/foundation/page/host.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { IconButton } from '#renderer/kit/button/Buttons.tsx'
import { MoreIcon, PlusIcon } from '#renderer/kit/icons/icons.ts'
import { Menu, MenuDivider, MenuItem } from '#renderer/kit/menu/Menu.tsx'
import { setPlaceCreating } from '#renderer/shell/stores/place.ts'
import { sessionRowStyles as styles } from '#renderer/sidebar/styles.ts'
import { type SidebarItem, useAvailableItems } from './items.ts'
import { SidebarNavButton } from './SidebarNavButton.tsx'
import { useSidebarItems } from './shownItems.ts'

const EditSidebarDialog = lazyPart(async () => (await import('./EditSidebarDialog.tsx')).EditSidebarDialog)

/** The places that the person keeps in sight, the one they are at, and a menu with the rest. */
export function NavigationItems({ onNavigate }: { onNavigate(): void }) {
  const available = useAvailableItems(onNavigate)
  const kept = useSidebarItems()
  const [isEditing, setEditing] = useState(false)
  // This has to stay below the hooks, which must run in the same order on every render. With no
  // place to open, the menu and its edit entry go too.
  if (available.length === 0) return null

  // With projects and plugins kept and artifacts open, all three are rows; once artifacts closes,
  // it is back in the menu.
  const shown = available.filter(({ id, current }) => current || kept.includes(id))
  // Comparing the objects themselves works because both lists hold items of the same array.
  const more = available.filter((item) => !shown.includes(item))
  return (
    <>
      {shown.map((item) => (
        <Item key={item.id} item={item} />
      ))}
      <Menu
        side="right"
        align="start"
        trigger={<SidebarNavButton icon={<MoreIcon />} label={translate('nav.more')} data-nav-more />}
      >
        {more.map(({ id, label, icon: Icon, open }) => (
          <MenuItem key={id} icon={<Icon />} label={label} onClick={open} data-nav={id} />
        ))}
        {more.length > 0 && <MenuDivider />}
        <MenuItem label={translate('nav.edit_sidebar')} onClick={() => setEditing(true)} data-nav-edit />
      </Menu>
      {isEditing && <EditSidebarDialog items={available} onClose={() => setEditing(false)} />}
    </>
  )
}

function Item({ item: { id, label, icon: Icon, current, open } }: { item: SidebarItem }) {
  // Goes the same way as a click on the row, which also puts a drawer away, and then asks for the
  // creation of a project.
  function newProject() {
    open()
    setPlaceCreating(true)
  }
  return (
    <div className={styles.item}>
      <SidebarNavButton nav={id} icon={<Icon />} label={label} current={current} onClick={open} />
      {id === 'projects' && HOST_CAN.folders && (
        <IconButton
          className={styles.aside}
          label={translate('projects.new')}
          icon={<PlusIcon size={14} />}
          onClick={newProject}
          data-size="compact"
          data-sidebar-new-project
        />
      )}
    </div>
  )
}
