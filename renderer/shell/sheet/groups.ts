/** Every shortcut of the window that leads somewhere, by where it works. */
import { chordBinding, type KeyBinding } from '#core/keys/chords.ts'
import type { TextKey } from '#renderer/locales/en/index.ts'
import type { ActionId } from '#renderer/shell/actions/order.ts'
import { ACTIONS, isActionOffered } from '#renderer/shell/actions/registry.ts'
import { actionBindings } from '#renderer/shell/actions/shortcuts/bindings.ts'
import type { ShortcutOverrides } from '#renderer/shell/actions/shortcuts/overrides.ts'
import type { Action } from '#renderer/shell/actions/types.ts'
import { goToTargets } from '#renderer/shell/keyboard/goTo.ts'
import { composerKeyRows, keyCaps } from './keyRows.ts'

export interface ShortcutRow {
  label: TextKey
  /** Any of them will do. */
  keys: readonly KeyBinding[]
}

export interface ShortcutGroup {
  label: TextKey
  rows: readonly ShortcutRow[]
}

/**
 * Several chords are alternatives to each other, not a sequence; a sequence would be one text with
 * a blank in it.
 */
const row = (label: TextKey, ...chords: string[]): ShortcutRow => ({ label, keys: chords.map(chordBinding) })

/** Keys that work beside an action's own, and can't be changed. */
const also: Partial<Record<ActionId, string>> = { 'app.new': 'C', 'app.shortcuts': '?' }

/**
 * Lists the actions whose places satisfy the predicate, in the order of the registry and with the
 * person's overrides applied. Actions that aren't offered now, or that have no key at all, yield
 * no row.
 */
function rowsOf(overrides: ShortcutOverrides, belongs: (on: Action['on']) => boolean): ShortcutRow[] {
  return ACTIONS.flatMap((action) => {
    const { id, on, title, label } = action
    const bindings = actionBindings(id, overrides)
    const more = also[id]
    // The actions for single sessions are left out because one row, Mod+1..9, stands for them all.
    if (!belongs(on) || /^app\.session_\d$/.test(id) || !isActionOffered(action)) return []
    // The fixed key is added after the overrides, so app.new still shows C when its own bindings
    // are empty.
    const keys = more ? [...bindings, chordBinding(more)] : bindings
    return keys.length > 0 ? { label: title ?? label, keys } : []
  })
}

/**
 * These rows are written by hand and take no overrides, so they must be kept in step with the code
 * that handles the keys.
 */
const pulls = [
  row('actions.key_navigate', 'J', 'K'),
  row('actions.key_open_selected', 'Enter'),
  row('actions.key_pull_details', 'Space'),
  row('actions.key_pull_review', 'R'),
  row('actions.key_pull_fix', 'F'),
  row('actions.key_pull_github', 'O'),
  row('actions.key_pull_copy', 'C'),
  row('actions.key_search', '/'),
  row('actions.key_clear', 'Escape'),
]

const work = [
  row('actions.key_navigate', 'J', 'K'),
  row('actions.key_open_selected', 'Enter'),
  row('actions.key_work_peek', 'Space', 'Shift+P'),
  row('actions.key_work_pin', 'P'),
  row('actions.key_search', '/'),
  row('actions.key_clear', 'Escape'),
]

/**
 * Builds the groups in the order they are shown. Each action lands in one group at most, since the
 * three predicates exclude each other.
 */
export function shortcutSheetGroups(
  sendKey: Parameters<typeof composerKeyRows>[0],
  overrides: ShortcutOverrides,
): ShortcutGroup[] {
  const places = goToTargets()
  // The lists for pulls and work are shown only while their page is among the places one can go
  // to.
  const isThere = (label: TextKey) => places.some((place) => place.label === label)
  const isOfApp = (on: Action['on']) => on.includes('app')
  // The app wins over the conversation: an action that works in both is listed under everywhere
  // and not repeated here.
  const isOfTalk = (on: Action['on']) => !isOfApp(on) && (on.includes('conversation') || on.includes('message'))
  const groups: ShortcutGroup[] = [
    {
      label: 'palette.everywhere',
      rows: [...rowsOf(overrides, isOfApp), row('actions.switch_session_slot', 'Mod+1..9')],
    },
    { label: 'palette.go_to', rows: places.map(({ label, keys }) => ({ label, keys: [keys] })) },
    { label: 'actions.triage_pulls', rows: isThere('pulls.title') ? pulls : [] },
    { label: 'actions.triage_work', rows: isThere('work.title') ? work : [] },
    {
      label: 'palette.this_conversation',
      rows: [row('transcript.find_placeholder', 'Mod+F'), ...rowsOf(overrides, isOfTalk)],
    },
    { label: 'actions.cards_files', rows: rowsOf(overrides, (on) => !isOfApp(on) && !isOfTalk(on)) },
    { label: 'actions.composer', rows: composerKeyRows(sendKey).map(({ label, keys }) => ({ label, keys: [keys] })) },
  ]
  // Groups without rows go, so no heading stands over an empty list.
  return groups.filter(({ rows }) => rows.length > 0)
}

/** By names, and by keys as they are shown or written; the name of a group finds all of it. */
export function filterShortcutGroups(
  groups: readonly ShortcutGroup[],
  query: string,
  says: (key: TextKey) => string,
  mac: boolean,
): readonly ShortcutGroup[] {
  // The query is one piece of text, not separate words: "mod+f" is found in Mod+F, but words in
  // another order are not.
  const sought = query.trim().toLowerCase()
  if (sought === '') return groups
  const holds = (...texts: string[]) => texts.some((text) => text.toLowerCase().includes(sought))
  // Both written forms are searched on each platform, beside the caps as this one shows them, so a
  // chord can be typed either way.
  const fits = ({ label, keys }: ShortcutRow) =>
    holds(says(label), ...keys.flatMap((binding) => [keyCaps(binding, mac).join(' '), binding.mac, binding.other]))
  return groups.flatMap((group) => {
    // A hit on the group's name skips the test of its rows. Otherwise a copy with only the fitting
    // rows is returned, and the group passed in stays unchanged.
    if (holds(says(group.label))) return [group]
    const rows = group.rows.filter(fits)
    return rows.length > 0 ? [{ ...group, rows }] : []
  })
}
