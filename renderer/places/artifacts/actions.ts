/*
 * Lists the one app-wide action that opens the artifacts place, with no particular artifact
 * chosen.
 */
import type { Action } from '#renderer/shell/actions/types.ts'
import { PlacesSlot } from '#renderer/shell/slots.ts'
import { openPlace } from '#renderer/shell/stores/place.ts'

export const artifactActions: readonly Action<'app'>[] = [
  {
    on: ['app'],
    id: 'artifacts.open',
    label: 'artifacts.title',
    group: 0,
    opens: PlacesSlot,
    run: () => openPlace({ kind: 'artifacts' }),
  },
]
