/*
 * Defines the two app actions for projects: one opens their page, the other opens it and starts a
 * new project there.
 */
import { HOST_CAN } from '#renderer/foundation/page/host.ts'
import type { Action } from '#renderer/shell/actions/types.ts'
import { PlacesSlot } from '#renderer/shell/slots.ts'
import { openPlace, setPlaceCreating } from '#renderer/shell/stores/place.ts'

export const projectActions: readonly Action<'app'>[] = [
  {
    on: ['app'],
    id: 'projects.open',
    label: 'projects.all',
    group: 0,
    opens: PlacesSlot,
    run: () => openPlace({ kind: 'projects' }),
  },
  {
    on: ['app'],
    id: 'projects.new',
    label: 'projects.new',
    group: 0,
    opens: PlacesSlot,
    run({ signedIn }) {
      openPlace({ kind: 'projects' })
      // Without folders and without an account nothing could be made, so only the page opens.
      if (HOST_CAN.folders || signedIn) setPlaceCreating(true)
    },
  },
]
