/** The commands that lead to panes, and those of files. What leads to a pane that isn't built is no command. */
import { chordBinding, type KeyBinding } from '#core/keys/chords.ts'
import type { TextKey } from '#renderer/locales/en/index.ts'
import { askFileHistory } from '#renderer/review/provenance/asked.ts'
import { copyWithNotice } from '#renderer/shell/actions/runs/outcomes.ts'
import type { Action, CommandContext } from '#renderer/shell/actions/types.ts'
import { keepTypingUntilTold } from '#renderer/shell/keyboard/typingAhead.ts'
import { openFileInEditor, openWorkPane } from '#renderer/shell/stores/workPane.ts'
import type { Pane } from './pane.ts'
import { hasPane } from './panes.ts'
import { requestPaneFocus } from './paneFocus.ts'

/**
 * The pane is carried along so that the list at the end can leave out commands whose pane isn't
 * there.
 */
type PaneAction = Action<'app'> & { pane: Pane }

/**
 * What is passed as more is spread last and so wins over the defaults: 'files' becomes
 * 'work.files', while review brings its own id and run.
 */
const showing = (pane: Pane, label: TextKey, more: Partial<Action<'app'>> = {}): PaneAction => ({
  id: `work.${pane}` as Action['id'],
  on: ['app'],
  group: 2,
  label,
  pane,
  run: ({ openPane }) => openWorkPane(openPane, pane),
  ...more,
})

/** The same key puts the terminal away again. */
function toggleTerminal({ layout, openPane, centerCovered }: CommandContext) {
  // The attribute names the detail if one is open, else the tab. A terminal behind a detail
  // therefore counts as not shown, and the key brings it to the front instead of closing the
  // panel.
  const isShown = document.querySelector('[data-right-panel][data-active-pane="terminal"]') !== null
  // The panel stays in the document while it is put away or covered, so the attribute alone
  // doesn't prove that anybody sees it.
  if (layout.rightOpen && isShown && !centerCovered) return layout.setRight(false)
  openWorkPane(openPane, 'terminal')
  requestPaneFocus('terminal')
  keepTypingUntilTold()
}

const backquote: KeyBinding = { mac: 'Ctrl+`', other: 'Ctrl+`' }

const paneActions: PaneAction[] = [
  showing('review', 'action.review_changes', {
    id: 'app.review',
    keys: chordBinding('Shift+Mod+G'),
    slash: ['diff'],
    run: ({ openPane }) => openPane('review'),
  }),
  showing('terminal', 'work.show_terminal', { keys: backquote, altKeys: chordBinding('Mod+J'), run: toggleTerminal }),
  showing('files', 'work.show_files'),
  showing('browser', 'work.show_browser'),
  showing('tasks', 'work.show_tasks'),
  showing('agents', 'work.show_agents', { slash: ['subagents'], hostSlash: true }),
  showing('background', 'work.show_background', { slash: ['jobs'] }),
  showing('context', 'work.show_context', { slash: ['context'] }),
  showing('cost', 'work.show_cost', { slash: ['cost', 'tokens', 'cache'] }),
]

type FileAction = Action<'file'> & { pane?: Pane }

/**
 * Spread first into each file command. These need a path to work on, which the palette wouldn't
 * give them.
 */
const file = { on: ['file'], palette: false } as const
/**
 * A folder is told by its closing slash: 'src/' is refused, 'src/a.ts' passes.
 */
const isFile = (_: unknown, { path }: { path: string }) => !path.endsWith('/')

const fileActions: FileAction[] = [
  {
    ...file,
    id: 'file.open',
    label: 'files.open',
    menuKeys: chordBinding('Enter'),
    group: 59,
    pane: 'editor',
    when: isFile,
    run: ({ openPane }, { path, scope }) => openFileInEditor(openPane, path, scope),
  },
  {
    ...file,
    id: 'file.changes',
    label: 'menu.show_changes',
    letter: 'D',
    group: 60,
    pane: 'review',
    // Whoever offers the file decides whether it has changes to show; null takes the command away.
    when: (_, { show }) => show !== null,
    run: (_, { show }) => show?.(),
  },
  {
    ...file,
    id: 'file.history',
    label: 'provenance.file_history',
    letter: 'H',
    group: 60,
    pane: 'review',
    when: isFile,
    run({ openPane }, { path }) {
      // The path is handed over before the pane opens, so that it is already in place when the
      // review is drawn.
      askFileHistory(path)
      openPane('review')
    },
  },
  {
    ...file,
    id: 'file.copy_path',
    label: 'copy.path',
    menuKeys: chordBinding('Alt+Mod+C'),
    group: 68,
    parent: 'copy',
    run: (context, { path }) => copyWithNotice(context, path),
  },
  {
    ...file,
    id: 'file.copy_name',
    label: 'actions.copy_name',
    letter: 'N',
    group: 68,
    parent: 'copy',
    // The closing slash goes first, else a folder would end in an empty name: 'src/lib/' becomes
    // 'src/lib' and gives 'lib'. Splitting yields at least one part, so the last one exists.
    run: (context, { path }) => copyWithNotice(context, path.replace(/\/$/, '').split('/').at(-1)!),
  },
]

/**
 * Commands without a pane, such as the two that copy, are kept in any case.
 */
const isBuilt = ({ pane }: { pane?: Pane }) => pane === undefined || hasPane(pane)

/**
 * Filtered once, when the module loads. Pane commands come before those of files.
 */
export const panelActions = [...paneActions.filter(isBuilt), ...fileActions.filter(isBuilt)]
