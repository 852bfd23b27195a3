/*
 * Declares the app action that opens the command place, also by the slash word "board";
 * register.ts adds it to the registry.
 */
import type { Action } from '#renderer/shell/actions/types.ts'
import { PlacesSlot } from '#renderer/shell/slots.ts'
import { openPlace } from '#renderer/shell/stores/place.ts'

export const commandPlaceActions: readonly Action<'app'>[] = [
  {
    on: ['app'],
    id: 'command.open',
    label: 'command.title',
    group: 0,
    slash: ['board'],
    hostSlash: true,
    opens: PlacesSlot,
    run: () => openPlace({ kind: 'command' }),
  },
]
