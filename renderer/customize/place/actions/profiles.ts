/** What can be done with an agents' profile from its menu. */
import { copyWithNotice } from '#renderer/shell/actions/runs/outcomes.ts'
import type { Action } from '#renderer/shell/actions/types.ts'

/**
 * Spread first into both actions, so they aim at the same target and keep the same palette flag.
 */
const onProfile = { on: ['profile'], palette: false } as const

export const profileActions: readonly Action<'profile'>[] = [
  {
    ...onProfile,
    id: 'profile.details',
    label: 'action.show_details',
    letter: 'D',
    group: 70,
    run: (_, { open }) => open(),
  },
  {
    ...onProfile,
    id: 'profile.copy_id',
    label: 'customize.action.copy_id',
    letter: 'I',
    group: 78,
    parent: 'copy',
    // The id is copied as the target holds it, while the label plays no part.
    run: (context, { id }) => copyWithNotice(context, id),
  },
]
