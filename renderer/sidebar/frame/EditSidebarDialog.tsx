/*
 * Lists the places it is given with a switch for each, and writes every flip straight to the
 * stored choice. The switches are drawn from that same choice through its hook, so no draft is
 * kept here and closing has nothing to undo.
 */
import { translate } from '#renderer/foundation/texts/texts.ts'
import { Button } from '#renderer/kit/button/Buttons.tsx'
import { Switch } from '#renderer/kit/choice/Switch.tsx'
import { ModalDialog } from '#renderer/kit/dialog/TitledDialog.tsx'
import { sessionRowStyles as styles } from '#renderer/sidebar/styles.ts'
import type { SidebarItem } from './items.ts'
import { setSidebarItemShown, useSidebarItems } from './shownItems.ts'

/** Each switch takes effect at once: there is nothing to save or to cancel. */
export function EditSidebarDialog({ items, onClose }: { items: readonly SidebarItem[]; onClose(): void }) {
  // This is what is stored, not what the sidebar shows at the moment: a place that is merely open
  // stands in the sidebar while its switch here is off.
  const kept = useSidebarItems()
  return (
    <ModalDialog
      open
      onOpenChange={(open) => open || onClose()}
      title={translate('nav.edit_sidebar.title')}
      description={translate('nav.edit_sidebar.line')}
      closeLabel={translate('action.close')}
      actions={
        <Button variant="primary" onClick={onClose}>
          {translate('nav.edit_sidebar.done')}
        </Button>
      }
    >
      <ul className={styles.choices} data-sidebar-edit>
        {items.map(({ id, label, icon: Icon }) => (
          <li key={id}>
            <Icon />
            <span id={`sidebar-item-${id}`}>{label}</span>
            <Switch
              aria-labelledby={`sidebar-item-${id}`}
              checked={kept.includes(id)}
              onCheckedChange={(shown) => setSidebarItemShown(id, shown)}
              data-sidebar-toggle={id}
            />
          </li>
        ))}
      </ul>
    </ModalDialog>
  )
}
