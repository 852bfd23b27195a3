/** Finding things, beginning, and going from one conversation to another. */
import { chordBinding } from '#core/keys/chords.ts'
import { runActionHandlers } from '#renderer/shell/actions/handlers.ts'
import { orNotDone } from '#renderer/shell/actions/runs/outcomes.ts'
import { openNthSession, stepSession } from '#renderer/shell/actions/runs/sessionOrder.ts'
import { showTextSearch } from '#renderer/shell/actions/slots.ts'
import type { Action } from '#renderer/shell/actions/types.ts'
import { closeOverlays } from '#renderer/shell/stores/center.ts'
import { vuzezViewState } from '#renderer/shell/stores/vuzezView.ts'
import { setPaletteOverlay } from '#renderer/shell/stores/palette.ts'

/**
 * The four presets build on one another: `leading` adds leadsAway, `searches` takes the entry out
 * of menus, and `onlyByKey` takes it out of the palette as well. Entries spread them first, so a
 * field written after the spread wins.
 */
const onApp = { on: ['app'], group: 0 } as const
const leading = { ...onApp, leadsAway: true } as const
const searches = { ...onApp, menu: false }
const onlyByKey = { ...searches, palette: false }

/** The keyboard host carries these out itself. */
const searching: Action<'app'>[] = [
  { ...onlyByKey, id: 'app.palette', label: 'palette.open', keys: chordBinding('Mod+K'), leadsAway: true },
  { ...searches, id: 'app.quick_open', label: 'palette.files', keys: chordBinding('Mod+P') },
  {
    ...searches,
    id: 'files.search_text',
    label: 'files.search_text',
    keys: chordBinding('Shift+Mod+F'),
    opens: showTextSearch,
  },
]

/**
 * The number gives both the id and the chord: 3 makes 'app.session_3' on Mod+3. The type stops at
 * 9 because a chord has one digit key.
 */
const nthSession = (number: 1 | 2 | 3 | 4 | 5 | 6 | 7 | 8 | 9): Action<'app'> => ({
  ...onlyByKey,
  id: `app.session_${number}`,
  label: 'actions.open_conversation',
  altKeys: chordBinding(`Mod+${number}`),
  leadsAway: true,
  // The number is passed on counting from 1, not as an array index.
  run: (context) => openNthSession(context, number),
})

export const navigationActions: Action<'app'>[] = [
  ...searching,
  {
    ...leading,
    id: 'app.new',
    label: 'nav.new_session',
    keys: chordBinding('Mod+N'),
    slash: ['new', 'clear'],
    // The new conversation is begun before the focus is asked for, so the composer is focused
    // after the change and not ahead of it.
    run({ app, s }) {
      app.startNew()
      s.focusComposer()
    },
  },
  {
    ...leading,
    id: 'app.new_window',
    label: 'menu.new_window',
    keys: chordBinding('Shift+Mod+N'),
    // Offered only where the host's api has such a method at all, which makes the call in `run`
    // possible.
    when: ({ api }) => 'newWindow' in api,
    run: (context) => orNotDone(context, () => context.api.newWindow()),
  },
  {
    ...leading,
    id: 'app.open_conversation',
    label: 'actions.open_conversation',
    slash: ['sessions', 'resume'],
    // The picker is told the id of the action that it picks for.
    run: ({ s }) => s.pickConversation('app.open_conversation'),
  },
  { ...leading, id: 'app.home', label: 'actions.open_home', slash: ['home'], run: ({ app }) => app.openHome() },
  {
    ...leading,
    id: 'workspace.start_without_folder',
    label: 'actions.start_without_folder',
    terms: ['scratch', 'no folder', 'without folder', 'chat'],
    when: ({ api }) => 'openFolder' in api,
    // The scratch folder is read when the action is chosen, not when it is offered. `when` only
    // knows that folders can be opened, so a missing scratch folder shows up here.
    run: (context) =>
      orNotDone(context, async () => {
        const { scratchFolder } = await context.api.state()
        // False takes the place of a result when there is no folder to open.
        return scratchFolder ? context.api.openFolder(scratchFolder) : false
      }),
  },
  {
    ...leading,
    id: 'app.open_folder',
    label: 'actions.open_folder',
    keys: chordBinding('Mod+O'),
    slash: ['workspace'],
    run: (context) => orNotDone(context, () => context.api.chooseFolder()),
  },
  {
    ...leading,
    id: 'app.switcher',
    label: 'actions.switcher',
    keys: chordBinding('Mod+;'),
    slash: ['switch', 'active'],
    // All three fields are set in one go, so the switcher replaces an open palette or picker
    // instead of lying beside it.
    run: () => setPaletteOverlay({ switcher: true, palette: false, picker: null }),
  },
  {
    ...onlyByKey,
    id: 'app.previous_session',
    label: 'nav.back',
    altKeys: chordBinding('Shift+Mod+['),
    repeats: true,
    leadsAway: true,
    // The sign gives the direction: -1 goes back and 1, in the next entry, goes forward.
    run: (context) => stepSession(context, -1),
  },
  {
    ...onlyByKey,
    id: 'app.next_session',
    label: 'nav.forward',
    altKeys: chordBinding('Shift+Mod+]'),
    repeats: true,
    leadsAway: true,
    run: (context) => stepSession(context, 1),
  },
  ...([1, 2, 3, 4, 5, 6, 7, 8, 9] as const).map(nthSession),
  {
    ...onApp,
    id: 'app.answer',
    label: 'menu.answer_needs',
    keys: chordBinding('Shift+Mod+A'),
    // One waiting approval or an open question is enough. Without a conversation both sides are
    // undefined, and Boolean makes that false.
    when: ({ conversation }) => Boolean(conversation?.view.approvals.length || conversation?.view.needsYou?.questionId),
    run({ s, centerCovered }) {
      // Registered handlers go first; the key press is sent only when none of them reports
      // success. The chord repeats the one in `keys`, so change both together.
      const answer = () => runActionHandlers('app.answer') || s.press('Shift+Mod+A')
      // With nothing covering the center and the Vuzez not in full view, the answer runs at once
      // and its result is returned.
      if (!centerCovered && !vuzezViewState().full) return answer()
      // Overlays are closed before the frame is requested. Answering in the same step would try to
      // move the focus while they still lie on top.
      closeOverlays()
      // What waits takes the focus once nothing lies over it.
      return requestAnimationFrame(answer)
    },
  },
]
