import { writePref } from '#renderer/foundation/kept/prefs.ts'
import { hasPlace } from '#renderer/foundation/slots.ts'
import type { Action, CommandContext } from '#renderer/shell/actions/types.ts'
import { openPlace } from '#renderer/shell/stores/place.ts'
import { openWorkPane, workPaneMode } from '#renderer/shell/stores/workPane.ts'

/** Beside a conversation of this computer its board, else the page of all work with its own. */
const modeIn = ({ app, centerCovered, conversation }: CommandContext) =>
  workPaneMode(app.activeId, app.homeId, centerCovered, conversation?.meta)

/** The page remembers whether it shows the board; while it is open it hears it only from its own button. */
function openBoardOfAllWork() {
  writePref('work-coordinator', 'true')
  openPlace({ kind: 'work' })
  document.querySelector<HTMLElement>('[data-work-coordinator-toggle][aria-pressed="false"]')?.click()
}

export const fleetActions: Action<'app'>[] = [
  {
    id: 'work.fleet',
    on: ['app'],
    group: 0,
    label: 'customize.fleets',
    slash: ['fleet'],
    hostSlash: true,
    terms: ['fleet', 'ossels', 'mission', 'board', 'workers', 'coordinator', 'mail'],
    when(context) {
      const mode = modeIn(context)
      return mode === 'session' || (mode === 'work' && hasPlace('work'))
    },
    run(context) {
      if (modeIn(context) === 'session') openWorkPane(context.openPane, 'fleet')
      else openBoardOfAllWork()
    },
  },
]
