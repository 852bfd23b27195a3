/** The menu of anything that actions apply to. Nothing of it is worked out until it opens. */
import { type ComponentProps, Fragment, type ReactNode, useEffect, useId, useState } from 'react'
import { keyBindingKeyNames } from '#core/keys/chords.ts'
import { useApp } from '#renderer/foundation/state/contexts.ts'
import { isMac } from '#renderer/foundation/state/shared/platform.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { useLocale } from '#renderer/foundation/texts/useLocale.tsx'
import { afterTask } from '#renderer/kit/core/page/timing.ts'
import { ContextMenu, MenuDivider, MenuHeader, MenuItem, Submenu } from '#renderer/kit/menu/Menu.tsx'
import { useMenuHandle } from '#renderer/kit/menu/menuParts.tsx'
import { useCommandContext } from './commandContext.ts'
import {
  actionMenuLabel,
  actionMenuLetter,
  actionMenuShortcut,
  menuActions,
  menuSections,
  type ShownAction,
  type ShownSubmenu,
} from './menuActions.ts'
import type { ActionId } from './order.ts'
import { MESSAGE_ACTION_LABELS } from './registry.ts'
import { actionBindings } from './shortcuts/bindings.ts'
import { useShortcutOverrides } from './shortcuts/overrides.ts'
import type { ActionTarget, CommandContext } from './types.ts'

export interface ActionMenuProps {
  /** A function is asked once, when the menu opens. */
  target: ActionTarget | (() => ActionTarget)
  /** What a screen reader calls the menu. */
  name: string
  header?: ReactNode
}

type AreaProps = Omit<ComponentProps<typeof ContextMenu>, 'menu' | keyof ActionMenuProps>

/** Gives the one element inside it a menu for the second mouse button and the menu key. */
export const ActionContextMenu = ({ target, name, header, ...area }: ActionMenuProps & AreaProps) => (
  <ContextMenu {...area} menu={<ActionMenu target={target} name={name} header={header} />} />
)

/** The items of a menu; it stands inside a `Menu` or a `ContextMenu`, alone or after items of the caller's. */
export function ActionMenu({ target: given, name, header }: ActionMenuProps) {
  const [asOpened] = useState(given)
  const target = typeof given === 'function' ? asOpened : given
  const context = useCommandContext()
  useMenuName(name)
  // What can be chosen, and how it is written, also changes while the menu is open.
  useApp(({ conversations }) => conversations)
  useShortcutOverrides()
  useLocale()

  const sections = menuSections(menuActions(context, target))
  return (
    <>
      {header && <MenuHeader>{header}</MenuHeader>}
      {sections.length === 0 && <MenuItem label={translate('menu.empty')} disabled closeOnClick={false} />}
      {sections.map((section, at) => (
        // biome-ignore lint/suspicious/noArrayIndexKey: a section has only its place
        <Fragment key={at}>
          {at > 0 && <MenuDivider />}
          {section.map((entry) =>
            'parent' in entry ? (
              <ActionSubmenu key={entry.parent} submenu={entry} context={context} target={target} />
            ) : (
              <ActionMenuItem key={entry.action.id} shown={entry} context={context} target={target} />
            ),
          )}
        </Fragment>
      ))}
    </>
  )
}

function useMenuName(name: string) {
  const { api } = useMenuHandle()
  useEffect(() => {
    const menu = api.popupElement()
    menu?.setAttribute('aria-label', name)
    // The name of the button that opened it would go first.
    menu?.removeAttribute('aria-labelledby')
  }, [api, name])
}

interface Subject {
  context: CommandContext
  target: ActionTarget
}

function ActionSubmenu({ submenu: { parent, items }, ...subject }: Subject & { submenu: ShownSubmenu }) {
  const { label, letter } = MESSAGE_ACTION_LABELS[parent]
  return (
    <div role="none" data-letter={letter} data-submenu={parent}>
      <Submenu label={translate(label)} shortcut={letter}>
        {items.map((shown) => (
          <ActionMenuItem key={shown.action.id} shown={shown} {...subject} />
        ))}
      </Submenu>
    </div>
  )
}

/** By these, other parts of the application and its automation find an item. */
const markers: Partial<Record<ActionId, string>> = {
  'conversation.fork_all': 'data-menu-fork-all',
  'conversation.fork_fresh': 'data-menu-fork-fresh',
  'conversation.delete': 'data-menu-delete',
  'group.invite': 'data-menu-invite',
  'group.leave': 'data-menu-leave',
  'conversation.pin': 'data-menu-pin',
  'conversation.read': 'data-menu-mark-read',
  'conversation.rename': 'data-menu-rename',
  'conversation.archive': 'data-menu-archive',
  'conversation.copy_link': 'data-menu-copy-link',
}

export function ActionMenuItem({ shown: { action, reason }, context, target }: Subject & { shown: ShownAction }) {
  const reasonId = useId()
  const marker = markers[action.id]
  const label = actionMenuLabel(action, context, target)
  const keyNames = actionBindings(action.id).map((binding) => keyBindingKeyNames(binding, isMac))
  // Once the menu is closed and has given the focus back, the action can send it where it wants.
  const run = () => afterTask(() => void action.run?.(context, target))
  return (
    <MenuItem
      label={label}
      detail={reason && <span id={reasonId}>{reason}</span>}
      shortcut={actionMenuShortcut(action)}
      tone={action.danger ? 'danger' : 'default'}
      disabled={reason !== null}
      onClick={run}
      aria-label={label}
      aria-describedby={reason ? reasonId : undefined}
      aria-keyshortcuts={keyNames.join(' ') || undefined}
      data-action={action.id}
      data-letter={actionMenuLetter(action)}
      data-menu-chord={action.menuKeys?.[isMac ? 'mac' : 'other']}
      {...(marker && { [marker]: '' })}
    />
  )
}
