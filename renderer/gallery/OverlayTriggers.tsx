/** A way to open each thing that floats. */
import { type ReactNode, useState } from 'react'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { Button } from '#renderer/kit/button/Buttons.tsx'
import { ModalDialog, SheetDialog } from '#renderer/kit/dialog/TitledDialog.tsx'
import { ChevronDownIcon } from '#renderer/kit/icons/icons.ts'
import { GlassLevelControl } from '#renderer/kit/layout/panels/GlassLevelControl.tsx'
import { ContextMenu, Menu, MenuCheckboxItem, MenuDivider, MenuItem, Submenu } from '#renderer/kit/menu/Menu.tsx'
import { Select } from '#renderer/kit/pickers/select/Select.tsx'
import { Popover } from '#renderer/kit/popover/Popover.tsx'
import { useToastManager } from '#renderer/kit/toast/toastManager.ts'
import { Tooltip } from '#renderer/kit/tooltip/Tooltip.tsx'
import styles from './gallery.module.css'
import { Row } from './pieces.tsx'
import { GALLERY_PROVIDERS } from './samples.ts'

/**
 * Puts one of each kind of entry in a menu: with a shortcut, with a detail, with a tick, disabled,
 * with a submenu, and dangerous. Apart from the tick, the entries are given no handler here.
 */
function SampleMenu() {
  // The tick is held here because the item is told its state. Without this setter it would stay as
  // it began.
  const [checked, setChecked] = useState(true)
  const trigger = (
    <Button data-open="menu">
      Menu
      <ChevronDownIcon size={13} />
    </Button>
  )
  return (
    <Menu trigger={trigger} presentation="auto">
      <MenuItem label={translate('action.copy')} shortcut="⌘C" />
      <MenuItem label={translate('workspace.no_folder')} detail={translate('gallery.sample.hint')} />
      <MenuCheckboxItem label={translate('glass.label')} checked={checked} onCheckedChange={setChecked} />
      <MenuItem label={translate('action.archive')} disabled />
      <Submenu label="Menu">
        <MenuItem label={translate('action.copy')} />
        <MenuItem label={translate('action.close')} />
      </Submenu>
      <MenuDivider />
      <MenuItem label={translate('action.stop')} tone="danger" />
    </Menu>
  )
}

function SampleContextMenu() {
  // A fragment, so that the entries can be handed to ContextMenu as one value. The area below is
  // what one opens it on.
  const menu = (
    <>
      <MenuItem label={translate('action.copy')} shortcut="⌘C" />
      <MenuItem label={translate('action.close')} />
    </>
  )
  return (
    <ContextMenu menu={menu}>
      {/* biome-ignore lint/a11y/noNoninteractiveTabindex: the menu key opens its menu too */}
      <div className={styles.target} tabIndex={0} data-open="context">
        ContextMenu
      </div>
    </ContextMenu>
  )
}

/** On a small touch screen it comes from below, as the menu does. */
function SampleList() {
  // Begins with the first provider, so the list has a choice before anyone opens it.
  const [value, setValue] = useState(GALLERY_PROVIDERS[0])
  // The name is both value and label, so two providers of the same name couldn't be told apart.
  const options = GALLERY_PROVIDERS.map((name) => ({ value: name, label: name }))
  return <Select label="List" data-open="list" presentation="auto" {...{ value, options }} onValueChange={setValue} />
}

/**
 * Lines up the triggers in one row. Whether a menu, popover or dialog is open isn't held here:
 * each gets its button as a trigger and no open state. The toast is the exception, as a plain
 * button whose click adds it through the manager. The data-open values are what tests click by:
 * Gallery.test.tsx uses menu, popover, dialog and sheet.
 */
export function OverlayTriggers(): ReactNode {
  const toasts = useToastManager()
  // Shared by the dialog and the sheet, so both are seen with the same title, description and
  // close label.
  const dialog = {
    title: translate('gallery.title'),
    description: translate('gallery.sample.dialog'),
    closeLabel: translate('action.close'),
  }
  // The texts are looked up at the click, not when the row is drawn. The action has a label and no
  // handler of its own here, and its shortcut travels separately, in data.
  const addToast = () =>
    toasts.add({
      title: translate('gallery.sample.toast'),
      actionProps: { children: translate('action.undo') },
      data: { shortcut: '⌘Z' },
    })
  // The popover holds the same glass control as the gallery's header, so the level can be changed
  // while looking at something that floats.
  return (
    <Row>
      <SampleMenu />
      <SampleList />
      <SampleContextMenu />
      <Tooltip label={translate('nav.settings')} shortcut="⌘,">
        <Button data-open="tooltip">Tooltip</Button>
      </Tooltip>
      <Popover
        trigger={<Button data-open="popover">Popover</Button>}
        title={translate('glass.label')}
        description={translate('settings.row.glass.line')}
      >
        <GlassLevelControl />
      </Popover>
      <ModalDialog
        {...dialog}
        trigger={<Button data-open="dialog">Dialog</Button>}
        actions={<Button variant="primary">{translate('approval.allow_once')}</Button>}
      />
      <SheetDialog {...dialog} trigger={<Button data-open="sheet">Sheet</Button>}>
        <p>{translate('gallery.sample.hint')}</p>
      </SheetDialog>
      <Button data-open="toast" onClick={addToast}>
        Toast
      </Button>
    </Row>
  )
}
