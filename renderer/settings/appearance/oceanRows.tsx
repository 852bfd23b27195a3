/** What lives in the water behind the window, and how it sounds. */
import type { ReactNode } from 'react'
import { useStore } from 'zustand'
import { playCue, setSoundscape, useSoundscape } from '#renderer/foundation/notices/sounds.ts'
import { useVuzezStillOrReducedMotion } from '#renderer/foundation/page/look/useVuzezStill.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { Switch } from '#renderer/kit/choice/Switch.tsx'
import { SelectSettingRow, SettingRow } from '#renderer/shell/pieces/settings/rows.tsx'
import { useOceanPrefs, VISITS } from '#renderer/vuzez/ocean/preferences.ts'
import { seaLife } from '#renderer/vuzez/ocean/seaLife.ts'

/**
 * The switch stays usable even when nothing can be shown at the moment. The choice is kept either
 * way, and the line beneath says what stands in its way.
 */
export function OceanLifeRow(): ReactNode {
  const { life, setLife } = useOceanPrefs()
  // The selector takes one field, so other changes in the store do not draw this row again.
  const isUnavailable = useStore(seaLife, ({ unavailable }) => unavailable)
  const isStill = useVuzezStillOrReducedMotion()
  const label = translate('settings.row.ocean_life')
  // The first obstacle that holds is named. Without graphics, lifting the stillness would not
  // help, so `no_graphics` comes before `still`; `line` is the ordinary text.
  const lack = isUnavailable ? 'no_graphics' : isStill ? 'still' : 'line'
  return (
    <SettingRow
      id="ocean_life"
      label={label}
      line={translate(`settings.row.ocean_life.${lack}`)}
      control={<Switch aria-label={label} checked={life} onCheckedChange={setLife} />}
    />
  )
}

/**
 * Without life in the water visits cannot be chosen, but the row still shows the kept value, so it
 * is there again when life is switched on.
 */
export function VuzezVisitsRow(): ReactNode {
  const { life, visits, setVisits } = useOceanPrefs()
  return (
    <SelectSettingRow
      id="vuzez_visits"
      label={translate('settings.row.vuzez_visits')}
      line={translate('settings.row.vuzez_visits.line')}
      disabled={!life}
      value={visits}
      onValueChange={setVisits}
      options={VISITS.map((value) => ({ value, label: translate(`ocean.visits.${value}`) }))}
    />
  )
}

export function OceanSoundscapeRow(): ReactNode {
  const label = translate('settings.row.ocean_soundscape')
  // The setting is written before the cue is asked for; the other way round, the cue would be
  // requested while the sounds are still off. Switching off plays nothing.
  function choose(on: boolean) {
    setSoundscape(on)
    // So that one hears what one has chosen.
    if (on) playCue('pet')
  }
  return (
    <SettingRow
      id="ocean_soundscape"
      label={label}
      line={translate('settings.row.ocean_soundscape.line')}
      control={<Switch aria-label={label} checked={useSoundscape()} onCheckedChange={choose} />}
    />
  )
}
