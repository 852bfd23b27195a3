/*
 * Declares two commands for the shell's menus: one opens the place with the pull requests, the
 * other a repository's page on GitHub.
 */
import { orNotDone } from '#renderer/shell/actions/runs/outcomes.ts'
import type { Action } from '#renderer/shell/actions/types.ts'
import { PlacesSlot } from '#renderer/shell/slots.ts'
import { openPlace } from '#renderer/shell/stores/place.ts'

export const pullsActions: readonly [Action<'app'>, Action<'repository'>] = [
  {
    on: ['app'],
    id: 'pulls.open',
    label: 'pulls.title',
    group: 0,
    opens: PlacesSlot,
    run: () => openPlace({ kind: 'pulls' }),
  },
  {
    on: ['repository'],
    id: 'repository.github',
    label: 'maintainer.action.github',
    letter: 'G',
    group: 80,
    palette: false,
    // The name goes into the address unchanged, so it has to be in the form owner/repository.
    run: (context, { name }) => orNotDone(context, () => context.api.openExternal(`https://github.com/${name}`)),
  },
]
