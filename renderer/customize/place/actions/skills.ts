/** What can be done with a skill from its menu. */
import { chordBinding } from '#core/keys/chords.ts'
import { selectSkill } from '#renderer/foundation/state/shared/customize.ts'
import type { Action } from '#renderer/shell/actions/types.ts'
import { openCustomize } from '#renderer/shell/stores/customize.ts'

const onSkill = { on: ['skill'], group: 73, palette: false } as const

function show(name: string, intent: 'audit' | 'file' | 'uninstall') {
  selectSkill(name, intent)
  openCustomize('skills')
}

const deeds = () => import('./skillDeeds.ts')

export const skillActions: readonly Action<'skill'>[] = [
  {
    ...onSkill,
    id: 'skill.turn_off',
    label: 'connectors.turn_off',
    letter: 'O',
    when: (_, { enabled }) => enabled,
    run: async (context, target) => (await deeds()).turn(context, target, false),
  },
  {
    ...onSkill,
    id: 'skill.turn_on',
    label: 'connectors.turn_on',
    letter: 'O',
    when: (_, { enabled }) => !enabled,
    run: async (context, target) => (await deeds()).turn(context, target, true),
  },
  {
    ...onSkill,
    id: 'skill.trust',
    label: 'skills.trust',
    letter: 'T',
    run: async (context, target) => (await deeds()).trust(context, target),
  },
  {
    ...onSkill,
    id: 'skill.audit',
    label: 'skills.audit',
    letter: 'A',
    run: (_, { name }) => show(name, 'audit'),
  },
  {
    ...onSkill,
    id: 'skill.file',
    label: 'skills.action.file',
    letter: 'S',
    run: (_, { name }) => show(name, 'file'),
  },
  {
    ...onSkill,
    id: 'skill.uninstall',
    label: 'skills.action.uninstall',
    menuKeys: chordBinding('Mod+Backspace'),
    group: 80,
    danger: true,
    run: (_, { name }) => show(name, 'uninstall'),
  },
]
