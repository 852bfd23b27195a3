/** What can be done with a skill from its menu. */
import { chordBinding } from '#core/keys/chords.ts'
import { selectSkill } from '#renderer/foundation/state/shared/customize.ts'
import type { Action } from '#renderer/shell/actions/types.ts'
import { openCustomize } from '#renderer/shell/stores/customize.ts'
import { turnOn } from './turnOn.ts'

const onSkill = { on: ['skill'], group: 73, palette: false } as const

/**
 * The name and intent are set before the place opens, so the skills page can find them when it is
 * drawn. Nothing is changed on the skill here, not even with the intent to uninstall.
 */
function show(name: string, intent: 'audit' | 'file' | 'uninstall') {
  selectSkill(name, intent)
  openCustomize('skills')
}

export const skillActions: readonly Action<'skill'>[] = [
  {
    ...onSkill,
    id: 'skill.turn_off',
    label: 'connectors.turn_off',
    letter: 'O',
    // This action and the next share the letter O. Their conditions are opposites, so one skill
    // never offers both: enabled true gives this one, false the other.
    when: (_, { enabled }) => enabled,
    run: (_, { turn }) => turn(false),
  },
  {
    ...onSkill,
    id: 'skill.turn_on',
    label: 'connectors.turn_on',
    letter: 'O',
    when: (_, { enabled }) => !enabled,
    // Goes through the shared helper, which tells of success in a toast. Turning off above calls
    // the target directly and adds no words.
    run: (context, target) => turnOn(context, target, 'skills.now_on'),
  },
  {
    ...onSkill,
    id: 'skill.trust',
    label: 'skills.trust',
    letter: 'T',
    async run({ api, s }, { name }) {
      // Imported when the action runs, so registering the menu does not load the requests.
      const { readSkillAudit } = await import('#renderer/apps/skills/requests.ts')
      const audit = await readSkillAudit(api, name)
      // Only undefined counts as a failed reading. An audit that came but does not list the trust
      // action ends in the last toast.
      if (audit === undefined) s.toast(s.says('actions.not_done'))
      // Nobody trusts what they haven't read: this only leads to where they can.
      else if (audit?.available_actions.includes('trust')) show(name, 'audit')
      else s.toast(s.says('skills.trust_not_needed'))
    },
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
