/** The commands in the palette: which apply now, what each would act on, and in which group it stands. */
import type { HostState } from '#core/records/hostState.ts'
import { type TextKey, english as texts } from '#renderer/locales/en/index.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import type { ActionId } from '#renderer/shell/actions/order.ts'
import { offeredConversations } from '#renderer/shell/actions/offered.ts'
import { ACTIONS, actionAvailability, isActionOffered } from '#renderer/shell/actions/registry.ts'
import { focusedRowId } from '#renderer/shell/actions/rowCommands.ts'
import type { Action, ActionTarget, Availability, CommandContext, MessageRole } from '#renderer/shell/actions/types.ts'
import { searchCommands } from '#renderer/shell/keyboard/searchCommands.ts'
import type { ActionItem } from './items.ts'

/** What had the focus before the palette took it. */
export interface PaletteFocus {
  /**
   * Null when a message had the focus: `paletteFocus` fills at most one of the two.
   */
  row: string | null
  message: ActionTarget<'message'> | null
}

/**
 * Reads the document's active element, so it has to be called while the focus is still where the
 * person left it. A message is looked for first; the focused row counts only if the focus isn't
 * within one.
 */
export function paletteFocus({ conversation }: CommandContext): PaletteFocus {
  const { messageId: id, messageRole } =
    document.activeElement?.closest<HTMLElement>('[data-message-id]')?.dataset ?? {}
  if (!id) return { row: focusedRowId(), message: null }
  const entry = conversation?.state.entries.get(id)
  // An entry may be missing or have no text; the target then carries an empty text.
  const text = entry && 'text' in entry && typeof entry.text === 'string' ? entry.text : ''
  return { row: null, message: { kind: 'message', id, role: (messageRole ?? 'reply') as MessageRole, text } }
}

/**
 * The order of the checks decides. For an action on both 'conversation' and 'app', a focused row
 * wins, and without one the app is the target, not the open conversation. A message is looked at
 * last.
 */
function targetOf({ on }: Action, { app, conversation }: CommandContext, focus: PaletteFocus): ActionTarget | null {
  if (on.includes('conversation') && focus.row !== null) return { kind: 'conversation', ids: [focus.row] }
  if (on.includes('app')) return { kind: 'app' }
  if (on.includes('conversation')) {
    // The open conversation counts only while `app.conversations` has it; otherwise the target is
    // null, and the palette may ask for one.
    const isListed = app.conversations.some(({ id }) => id === app.activeId)
    return isListed ? { kind: 'conversation', ids: [app.activeId!] } : null
  }
  if (!on.includes('message')) return null
  // Without a focused message an open conversation still gives a target, namely the app. With
  // neither, the action is dropped, since only actions on conversations can ask.
  return focus.message ?? (conversation ? { kind: 'app' } : null)
}

function availabilityOf(action: Action, context: CommandContext, host: HostState, target: ActionTarget): Availability {
  // A search command's own check comes first. If it says no, `actionAvailability` isn't asked, and
  // the item is left out instead of being shown with a reason.
  const isPossible = searchCommands[action.id]?.isPossible?.(context, host) ?? true
  return isPossible && actionAvailability(action, context, target)
}

/** Some are carried out by the keyboard's own commands. */
export const runAction = (action: Action, context: CommandContext, target: ActionTarget): unknown =>
  (searchCommands[action.id] ?? action).run?.(context, target)

/**
 * Keeps the order of ACTIONS, on which `rank` relies for equal scores.
 */
export function paletteActionItems(context: CommandContext, host: HostState, focus: PaletteFocus): ActionItem[] {
  const hasConversations = offeredConversations(context.app).length > 0
  return ACTIONS.flatMap((action): ActionItem[] => {
    if (action.palette === false) return []
    const target = targetOf(action, context, focus)
    // About a message the action goes by its `label`; otherwise `title` is preferred where there
    // is one.
    const key: TextKey = (target?.kind === 'message' ? undefined : action.title) ?? action.label
    const label = translate(key, { name: context.app.vuzez.name })
    const item = { kind: 'action', value: action.id, label, english: texts[key], action, target, reason: null } as const
    if (!target) {
      // No target: the item stays only if there are conversations to choose from. Its null target
      // makes `pick` answer with `askFor`, and the dots in the label announce the question.
      const asks = action.on.includes('conversation') && hasConversations && isActionOffered(action)
      return asks ? [{ ...item, label: `${label}…` }] : []
    }
    const availability = availabilityOf(action, context, host, target)
    if (availability === false) return []
    // A string is the text key of a reason: the item stays listed, but `pick` won't run it.
    return [{ ...item, reason: availability === true ? null : translate(availability) }]
  })
}

// Groups -----------------------------------------------------------------------------------------------------------------

export const SUGGESTED_COMMAND_IDS: readonly ActionId[] = [
  ...(['app.new', 'workspace.new', 'app.open_folder', 'app.answer', 'app.customize'] as const),
]

export const PALETTE_GROUPS = ['go', 'vuzez', 'customize', 'environments', 'routines', 'projects', 'app'] as const

export type PaletteGroup = (typeof PALETTE_GROUPS)[number]

const going: ReadonlySet<ActionId> = new Set<ActionId>([
  ...(['app.home', 'app.open_conversation', 'artifacts.open', 'command.open'] as const),
  ...(['work.open', 'work.fleet', 'pulls.open'] as const),
])

/**
 * The first match wins. `routine` has no dot after it, so ids beginning with `routines.` match as
 * well as those with `routine.`.
 */
const families: readonly [PaletteGroup, RegExp][] = [
  ['vuzez', /^vuzez\./],
  ['customize', /^(customize|plugin|connector|skill)\./],
  ['environments', /^(environments|placement)\./],
  ['routines', /^(routine|check_in\.)/],
  ['projects', /^(projects|workspace)\./],
]

/**
 * The fixed lists go before the prefixes: `workspace.new` is 'suggested' though its prefix belongs
 * to 'projects', and `app.open_conversation` is 'go'. What nothing matches falls to 'app'.
 */
export function paletteGroupOf({ id }: Action): PaletteGroup | 'suggested' {
  if (SUGGESTED_COMMAND_IDS.includes(id)) return 'suggested'
  if (going.has(id)) return 'go'
  if (id === 'app.new_vuzez') return 'customize'
  return families.find(([, pattern]) => pattern.test(id))?.[0] ?? 'app'
}

/**
 * 'vuzez' is left out, as its heading is a name and not a text key.
 */
const headings: Record<Exclude<PaletteGroup, 'vuzez'>, TextKey> = {
  go: 'palette.go_to',
  customize: 'nav.customize',
  environments: 'environments.title',
  routines: 'nav.routines',
  projects: 'projects.title',
  app: 'palette.app',
}

export const paletteGroupLabel = (group: PaletteGroup, vuzezName: string): string =>
  group === 'vuzez' ? vuzezName : translate(headings[group])

/** It acts on what is open, not on the window. */
export const isHere = ({ target, action }: ActionItem): boolean => target !== null && !action.on.includes('app')
