import { pause, systemClock } from '#core/clock.ts'
import { addActions } from '#renderer/shell/actions/registry.ts'
import { SettingsSlot } from '#renderer/shell/slots.ts'
import { all, hasLayoutBox } from '#renderer/shell/stores/elements.ts'

function pressTrigger(): boolean {
  const trigger = all('[data-model-usage-trigger]').find(hasLayoutBox)
  trigger?.click()
  return trigger !== undefined
}

addActions([
  {
    id: 'usage.view',
    on: ['app'],
    group: 1,
    label: 'actions.view_usage',
    terms: ['usage', 'quota', 'spend', 'cost', 'limits'],
    leadsAway: true,
    opens: SettingsSlot,
    async run({ s }) {
      if (pressTrigger()) return
      s.openSettings('models')
      // The page may have to be fetched first. Later than that the person has gone on to something else.
      for (let tries = 0; tries < 30 && !pressTrigger(); tries++) await pause(systemClock, 100)
    },
  },
])
