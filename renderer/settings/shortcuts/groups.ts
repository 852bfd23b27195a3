/** What the page lists: the keys of commands, which can be changed, and those that can't. */
import { acceleratorKeys } from '#core/keys/accelerators.ts'
import { type KeyBinding, normalizeChord } from '#core/keys/chords.ts'
import type { SendKey } from '#renderer/composer/box/preferences.ts'
import type { TextKey } from '#renderer/locales/en/index.ts'
import type { ActionId } from '#renderer/shell/actions/order.ts'
import { findAction, isActionOffered } from '#renderer/shell/actions/registry.ts'
import { actionBindings, hasShortcutOverride } from '#renderer/shell/actions/shortcuts/bindings.ts'
import type { ShortcutOverrides } from '#renderer/shell/actions/shortcuts/overrides.ts'
import { goToTargets } from '#renderer/shell/keyboard/goTo.ts'
import { composerKeyRows, keyCaps } from '#renderer/shell/sheet/keyRows.ts'

/**
 * The kind field is what filtering and the page go by to tell the three sorts of row apart.
 */
export interface ActionShortcuts {
  kind: 'action'
  id: ActionId
  label: TextKey
  /** Without the slash. */
  slash?: string | undefined
  /**
   * Can be empty, for an action without a key. The order matters, as a binding is removed by its
   * position.
   */
  bindings: readonly KeyBinding[]
  /** They are the person's own. */
  customized: boolean
}

export interface FixedShortcut {
  kind: 'fixed'
  /**
   * Made from a prefix and a position or key, such as 'composer-0', so that it differs from the
   * ids of actions. It serves as the React key and in data-shortcut.
   */
  id: string
  label: TextKey
  keys: KeyBinding
}

/** The one that works in every program. The host keeps it. */
export interface GlobalShortcut {
  kind: 'global'
  id: 'vuzez.ask'
  label: TextKey
  keys: KeyBinding
}

export type ShortcutRow = ActionShortcuts | FixedShortcut | GlobalShortcut

export interface ShortcutGroup {
  id: string
  title: TextKey
  line?: TextKey
  rows: readonly ShortcutRow[]
}

/**
 * Groups and actions are listed in this order. The name of a group is also the end of its text
 * key: 'navigation' takes its title from 'settings.shortcuts.group.navigation', so a new group
 * needs such a text. The satisfies clause checks the ids and keeps the group names as literal
 * types.
 */
const SHORTCUT_GROUPS = {
  navigation: [
    'app.palette',
    'app.quick_open',
    'files.search_text',
    'app.switcher',
    'app.new_window',
    'app.open_folder',
    'workspace.open_in',
    'app.home',
    'app.customize',
    'app.settings',
    'app.shortcuts',
    'app.next_region',
    'app.previous_region',
    'vuzez.full',
  ],
  sessions: [
    'app.new',
    'app.open_conversation',
    'app.previous_session',
    'app.next_session',
    'app.answer',
    'app.stop',
    'app.choose_model',
    'app.thinking',
    'app.permissions',
    'app.mode',
    'conversation.pin',
    'conversation.read',
    'conversation.rename',
    'conversation.archive',
    'conversation.delete',
  ],
  work_pane: [
    'app.sidebar',
    'app.panel',
    'app.overview',
    'app.review',
    'work.terminal',
    'work.files',
    'work.browser',
    'work.tasks',
    'work.agents',
    'work.background',
    'work.context',
    'work.cost',
  ],
} as const satisfies Record<string, readonly ActionId[]>

/**
 * Object.entries types keys as plain strings. The cast keeps the exact names, which the title's
 * text key needs, and changes nothing at run time.
 */
const typedObject = Object.entries as <Key extends string, Value>(record: Record<Key, Value>) => [Key, Value][]

/**
 * Gives a list of one row or none, so that flatMap in buildShortcutGroups leaves out a command
 * that isn't known or not offered now. Where an action has a title, it is preferred to its label,
 * and of several slash names only the first is shown.
 */
function actionRow(id: ActionId, overrides: ShortcutOverrides): ActionShortcuts[] {
  const action = findAction(id)
  if (!action || !isActionOffered(action)) return []
  return [
    {
      kind: 'action',
      id,
      label: action.title ?? action.label,
      slash: action.slash?.[0],
      // Removing one counts only those that can be read.
      bindings: actionBindings(id, overrides).filter(({ other }) => normalizeChord(other) !== null),
      customized: hasShortcutOverride(id, overrides),
    },
  ]
}

/** `everywhere`: the accelerator that works in every program; null where there is none. */
export function buildShortcutGroups(
  sendKey: SendKey,
  overrides: ShortcutOverrides,
  everywhere: string | null,
): ShortcutGroup[] {
  // The groups of commands come first, then the three whose rows are built from other sources.
  // Composer rows are numbered by position, so their ids hold only for the current list. With null
  // for everywhere, the global group has no rows.
  const groups: ShortcutGroup[] = [
    ...typedObject<keyof typeof SHORTCUT_GROUPS, readonly ActionId[]>(SHORTCUT_GROUPS).map(([id, actions]) => ({
      id,
      title: `settings.shortcuts.group.${id}` as const,
      rows: actions.flatMap((action) => actionRow(action, overrides)),
    })),
    {
      id: 'composer',
      title: 'actions.composer',
      line: 'settings.shortcuts.composer_readonly',
      rows: composerKeyRows(sendKey).map((row, at) => ({ ...row, kind: 'fixed', id: `composer-${at}` })),
    },
    {
      id: 'go_to',
      title: 'palette.go_to',
      line: 'settings.shortcuts.goto_readonly',
      rows: goToTargets().map(({ key, label, keys }) => ({ kind: 'fixed', id: `goto-${key}`, label, keys })),
    },
    {
      id: 'global',
      title: 'settings.shortcuts.group.global',
      rows:
        everywhere === null
          ? []
          : [{ kind: 'global', id: 'vuzez.ask', label: 'floating.ask', keys: acceleratorKeys(everywhere) }],
    },
  ]
  // A group that has lost all its rows would leave a bare heading, so it goes too.
  return groups.filter(({ rows }) => rows.length > 0)
}

/**
 * Puts everything a row can be found by into one lower-case text. The query has to be lower-case
 * as well, which filterShortcutGroups sees to.
 */
function shortcutSearchText(row: ShortcutRow, says: (key: TextKey) => string, mac: boolean): string {
  const bindings = row.kind === 'action' ? row.bindings : [row.keys]
  // The slash is put back, so '/home' finds the command by its slash name.
  const slash = row.kind === 'action' && row.slash ? [`/${row.slash}`] : []
  // Holds the caps as they are shown and the written form for both platforms, so 'ctrl+o' can also
  // find a key on a Mac, where the caps look different.
  const keys = bindings.flatMap((binding) => [keyCaps(binding, mac).join(' '), binding.mac, binding.other])
  return [says(row.label), row.id, ...slash, ...keys].join(' ').toLowerCase()
}

/** By names, keys and slash names; the name of a group finds all of it. */
export function filterShortcutGroups(
  groups: readonly ShortcutGroup[],
  query: string,
  says: (key: TextKey) => string,
  mac: boolean,
): readonly ShortcutGroup[] {
  const sought = query.trim().toLowerCase()
  // A blank query, or one of spaces only, gives back the very same groups.
  if (sought === '') return groups
  return groups.flatMap((group) => {
    // A hit in the title keeps the whole group, even rows that don't contain the words.
    if (says(group.title).toLowerCase().includes(sought)) return [group]
    const rows = group.rows.filter((row) => shortcutSearchText(row, says, mac).includes(sought))
    // The group is copied with the rows that were found, and the one passed in stays as it was.
    // Groups without a hit are left out, so an empty result means that nothing matched, which the
    // page checks for.
    return rows.length > 0 ? [{ ...group, rows }] : []
  })
}
