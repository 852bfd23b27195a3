/** What the menu of a target lists, and how. */
import { formatKeyBinding } from '#core/keys/chords.ts'
import { isMac } from '#renderer/foundation/state/shared/platform.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { ACTIONS, actionAvailability } from './registry.ts'
import { actionBindings, hasShortcutOverride } from './shortcuts/bindings.ts'
import type { Action, ActionTarget, CommandContext, SubmenuId } from './types.ts'

export interface ShownAction {
  action: Action
  /** Why it can't be chosen. */
  reason: string | null
}

export function menuActions(context: CommandContext, target: ActionTarget): ShownAction[] {
  return ACTIONS.flatMap((action) => {
    if (action.menu === false || !action.on.includes(target.kind)) return []
    const availability = actionAvailability(action, context, target)
    if (availability === false) return []
    return [{ action, reason: availability === true ? null : translate(availability) }]
  })
}

export interface ShownSubmenu {
  parent: SubmenuId
  items: ShownAction[]
}

export type MenuEntry = ShownAction | ShownSubmenu

/** A section for each run of neighbours with the same group. A submenu stands where the first of its items would. */
export function menuSections(shown: readonly ShownAction[]): MenuEntry[][] {
  const sections: MenuEntry[][] = []
  for (const [at, item] of shown.entries()) {
    const { group, parent } = item.action
    if (group !== shown[at - 1]?.action.group) sections.push([])
    const section = sections.at(-1)!
    const submenu = section.find((entry): entry is ShownSubmenu => 'parent' in entry && entry.parent === parent)
    if (submenu) submenu.items.push(item)
    else section.push(parent ? { parent, items: [item] } : item)
  }
  return sections
}

export const actionMenuLabel = (action: Action, { app }: CommandContext, target: ActionTarget): string =>
  translate(action.menuLabel?.(target) ?? action.label, { name: app.vuzez.name })

/** Its own letter, else that of its shortcut. */
export function actionMenuLetter(action: Action): string | undefined {
  const key = (actionBindings(action.id)[0] ?? action.keys)?.mac.split('+').at(-1)
  return action.letter ?? (key && /^[A-Z]$/.test(key) ? key : undefined)
}

/** What stands beside the label. */
export function actionMenuShortcut(action: Action): string | undefined {
  const binding = actionBindings(action.id)[0] ?? (hasShortcutOverride(action.id) ? undefined : action.menuKeys)
  return binding ? formatKeyBinding(binding, isMac) : action.letter
}
