/*
 * Lets the page of all work be opened from anywhere in the app, as an action or by the slash word
 * `work`.
 */
import type { Action } from '#renderer/shell/actions/types.ts'
import { PlacesSlot } from '#renderer/shell/slots.ts'
import { openPlace } from '#renderer/shell/stores/place.ts'

export const workPlaceActions: readonly Action<'app'>[] = [
  {
    on: ['app'],
    id: 'work.open',
    label: 'work.title',
    group: 0,
    slash: ['work'],
    hostSlash: true,
    opens: PlacesSlot,
    run: () => openPlace({ kind: 'work' }),
  },
]
