/*
 * Lets a person choose the voice for speech from the names that the voice state reports. The
 * section decides whether there is anything to choose and hands the names down; the row reads and
 * keeps the choice as the 'tts-voice' preference.
 */
import type { ReactNode } from 'react'
import { usePref } from '#renderer/foundation/kept/usePref.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { Select } from '#renderer/kit/pickers/select/Select.tsx'
import { RowsSection } from '#renderer/settings/window/RowsSection.tsx'
import { settingsKitStyles as styles } from '#renderer/shell/pieces/settings/pageParts.tsx'
import { SettingRow } from '#renderer/shell/pieces/settings/rows.tsx'
import { useVoice } from '#renderer/shell/voice/abilities.ts'

/** Nothing where there is no voice to choose. */
export function TtsVoiceSection(): ReactNode {
  const { voice } = useVoice()
  // Names count only while speech is reported as available, so a list that comes without it hides
  // the section too.
  const voices = voice?.tts_available ? voice.tts_voices : []
  if (voices.length === 0) return null
  return <RowsSection title="settings.section.voice_mode" rows={{ tts_voice: <TtsVoiceRow voices={voices} /> }} />
}

/**
 * Is given at least one voice, since the section returns earlier otherwise. The names serve as
 * values and labels alike and are not translated.
 */
function TtsVoiceRow({ voices }: { voices: readonly string[] }) {
  // The guard accepts a kept name only if it is among the voices offered now, so one that has
  // since gone does not pass as a choice.
  const [chosen, choose] = usePref('tts-voice', (name): name is string => voices.includes(name), '')
  const label = translate('settings.row.tts_voice')
  return (
    <SettingRow
      id="tts_voice"
      label={label}
      line={translate('settings.row.tts_voice.line')}
      control={
        <Select
          className={styles.value}
          label={label}
          value={chosen}
          options={[
            { value: '', label: translate('settings.tts_voice.not_set') },
            ...voices.map((name) => ({ value: name, label: name })),
          ]}
          onValueChange={(name) => choose(name || null)}
        />
      }
    />
  )
}
