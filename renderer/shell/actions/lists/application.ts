/** The controls of the open conversation, the window's panels, settings and help. */
import { chordBinding } from '#core/keys/chords.ts'
import { hasActiveTurn, isOnPage, isShared } from '#renderer/shell/actions/facts.ts'
import { runActionHandlers } from '#renderer/shell/actions/handlers.ts'
import { say } from '#renderer/shell/actions/runs/outcomes.ts'
import type { Action, CommandContext } from '#renderer/shell/actions/types.ts'
import { leaveAccount } from '#renderer/shell/signIn/signOut.ts'
import { ConnectHost, RightPanelSlot, SettingsSlot } from '#renderer/shell/slots.ts'
import { closeOverlays } from '#renderer/shell/stores/center.ts'
import { cycleRegionFocus } from '#renderer/shell/stores/focus.ts'
import { askForTabFocus } from '#renderer/shell/stores/tabFocus.ts'
import { showUpdateAgain } from '#renderer/shell/stores/updateRow.ts'

/**
 * These shared parts are spread first in an action, so a field written after them wins:
 * `app.permissions` replaces `on` to be offered for approvals as well.
 */
const control = { on: ['app'], group: 1 } as const
const panel = { on: ['app'], group: 2 } as const
const general = { on: ['app'], group: 3, leadsAway: true } as const

/**
 * Looks at the page at the moment it is asked, so the answer follows what is drawn. A locked dial
 * counts too.
 */
const hasDial = (context: CommandContext) =>
  !isShared(context) && isOnPage('[data-permission], [data-permission-locked]')

const controls: Action<'app' | 'approval'>[] = [
  {
    ...control,
    id: 'app.stop',
    label: 'action.stop',
    keys: chordBinding('Mod+.'),
    menuKeys: chordBinding('Escape'),
    // Both read the open conversation, so this turns true when its turn begins and false when it
    // ends; a shared conversation doesn't offer it.
    when: (context) => hasActiveTurn(context) && !isShared(context),
    // A component that registered for it goes first. `runActionHandlers` is false when there is
    // none, and then the stop button on the page is clicked; without a button nothing happens.
    run: () => runActionHandlers('app.stop') || document.querySelector<HTMLElement>('[data-stop]')?.click(),
  },
  {
    ...control,
    id: 'app.connect',
    label: 'models.action.open',
    slash: ['provider', 'connect', 'auth'],
    terms: [
      ...['provider', 'providers', 'key', 'subscription', 'agent', 'agents', 'acp'],
      ...['claude', 'codex', 'antigravity', 'chatgpt', 'muse', 'import', 'connect'],
    ],
    leadsAway: true,
    opens: SettingsSlot,
    run: ({ s }) => s.openSettings('models'),
  },
  {
    ...control,
    id: 'app.add_model',
    label: 'models.add',
    leadsAway: true,
    opens: ConnectHost,
    run: ({ s }) => s.openConnect(),
  },
  {
    ...control,
    id: 'app.permissions',
    on: ['app', 'approval'],
    label: 'actions.permissions',
    letter: 'P',
    keys: chordBinding('Shift+Mod+E'),
    slash: ['mode'],
    when: hasDial,
    // There is no fallback as there is for stopping: with no handler registered, nothing happens.
    run: () => runActionHandlers('app.permissions'),
  },
  {
    ...control,
    id: 'app.mode',
    label: 'actions.change_mode',
    keys: chordBinding('Shift+Mod+M'),
    when: hasDial,
    run: () => runActionHandlers('app.mode'),
  },
]

const panels: Action<'app'>[] = [
  {
    ...panel,
    id: 'app.overview',
    label: 'actions.show_overview',
    slash: ['overview'],
    opens: RightPanelSlot,
    // The context's `openPane` uncovers the conversation first and asks for the tab's focus if a
    // key was used, so neither is repeated here.
    run: ({ openPane }) => openPane('overview'),
  },
  {
    ...panel,
    id: 'app.sidebar',
    label: 'actions.toggle_sidebar',
    keys: chordBinding('Mod+B'),
    // `layout` is read from the store when the action runs, so this switches the state of that
    // moment.
    run: ({ layout }) => layout.setLeft(!layout.leftOpen),
  },
  {
    ...panel,
    id: 'app.panel',
    label: 'actions.toggle_panel',
    keys: chordBinding('Alt+Mod+B'),
    opens: RightPanelSlot,
    run({ layout, centerCovered }) {
      // What covers the conversation hides the panel too: nobody would see it come or go.
      if (centerCovered) closeOverlays()
      // `centerCovered` was taken from the context before the overlays were closed and still says
      // that they were there. With the centre covered and the panel already open this gives true,
      // so the panel comes into view; with the centre free it gives false and the panel closes.
      const opens = centerCovered || !layout.rightOpen
      // Asked before the panel is opened, so that the request is already there when its tabs are
      // drawn. Closing leaves the focus alone.
      if (opens) askForTabFocus()
      layout.setRight(opens)
    },
  },
  {
    ...panel,
    id: 'app.next_region',
    label: 'actions.next_region',
    keys: chordBinding('F6'),
    menu: false,
    palette: false,
    // The argument is the direction, forward here and backward in the next action. Both are kept
    // out of the menu and the palette, because choosing from either would itself move the focus.
    run: () => cycleRegionFocus(1),
  },
  {
    ...panel,
    id: 'app.previous_region',
    label: 'actions.previous_region',
    keys: chordBinding('Shift+F6'),
    menu: false,
    palette: false,
    run: () => cycleRegionFocus(-1),
  },
]

/**
 * The part that all settings actions share. It is spread before the id and label, and without a
 * page `openSettings` gets undefined.
 */
const settingsAt = (page?: string) => ({
  ...general,
  opens: SettingsSlot,
  run: ({ s }: CommandContext) => s.openSettings(page),
})

/** An update that was found, or is on its way, shows itself, also if it was put off before. */
async function checkForUpdates(context: CommandContext) {
  // Comes before the request, so an update that was put off shows again even when the check fails.
  showUpdateAgain()
  // A rejected call becomes null, and so ends in the same `update.off` as an answer without an
  // update.
  const update = (await context.api.update({ op: 'check' }).catch(() => null))?.update
  // The order matters, as the later tests read fields of `update`. A phase that is neither the
  // latest nor an error, such as a download under way, says nothing, because the update's own row
  // shows it.
  if (!update) say(context, 'update.off')
  else if (update.latest) say(context, 'update.latest')
  else if (update.phase === 'error') {
    say(context, update.problem === 'unpublished' ? 'update.unpublished' : 'update.check_failed')
  }
}

const settingsAndHelp: Action<'app'>[] = [
  {
    ...settingsAt(),
    id: 'app.settings',
    label: 'nav.settings',
    keys: chordBinding('Mod+,'),
    slash: ['settings', 'config', 'setup'],
  },
  {
    ...settingsAt('trust'),
    id: 'app.trust_settings',
    label: 'actions.trust_settings',
    slash: ['permissions', 'trust'],
  },
  { ...settingsAt('appearance'), id: 'app.appearance', label: 'actions.appearance', slash: ['theme'] },
  { ...settingsAt('account'), id: 'app.account', label: 'actions.account', slash: ['login'] },
  {
    ...general,
    id: 'app.sign_out',
    label: 'nav.sign_out',
    slash: ['logout'],
    // `signedIn` is a fixed value of the context, which is made anew when it changes, so the
    // action comes and goes with the account.
    when: ({ signedIn }) => signedIn,
    async run({ api, s }) {
      // Null means that it worked; anything else is the text to show.
      const problem = await leaveAccount(api)
      if (problem !== null) s.toast(problem)
    },
  },
  { ...general, id: 'app.update', label: 'settings.row.updates', slash: ['update'], run: checkForUpdates },
  {
    ...general,
    id: 'app.shortcuts',
    label: 'actions.shortcuts',
    keys: chordBinding('Mod+/'),
    slash: ['help'],
    run: ({ s }) => s.showShortcuts(),
  },
  {
    ...general,
    id: 'app.report_bug',
    label: 'actions.report_bug',
    slash: ['bug', 'feedback'],
    hostSlash: true,
    run: ({ s }) => s.openFeedback('problem', 'bug_report'),
  },
]

/**
 * The controls may also be given an approval as their target, the other two lists just the app, so
 * the joined array holds both kinds of action.
 */
export const applicationActions = [...controls, ...panels, ...settingsAndHelp]
