/** How the application looks and reads. But for one, all of this is kept by the pages themselves, and applies at once. */
import type { ReactNode } from 'react'
import { useLocale } from '#renderer/foundation/texts/useLocale.tsx'
import { AdvancedRows, RowsSection } from '#renderer/settings/window/RowsSection.tsx'
import { DensityRow } from './DensityRow.tsx'
import { LanguageRow } from './LanguageRow.tsx'
import {
  ContrastRow,
  FontRow,
  FontSizeRow,
  ReduceMotionRow,
  ScreenReaderRow,
  ThemeRow,
  WidthRow,
  WordWrapRow,
} from './lookRows.tsx'
import { OceanLifeRow, OceanSoundscapeRow, VuzezVisitsRow } from './oceanRows.tsx'
import { ThemeColoursSection } from './ThemeColoursSection.tsx'
import { TranscriptDetailRow } from './TranscriptDetailRow.tsx'
import { VoiceRows } from './VoiceRows.tsx'
import { VuzezOnScreenRow } from './VuzezOnScreenRow.tsx'

/**
 * Rows are given under their ids, and AdvancedRows gets the ids of all rows inside it as a list of
 * its own. The first four are written out by hand, so a row added to one of those sections has to
 * be added to the list as well; those of the Vuzez follow from the keys of vuzezRows.
 */
export function AppearancePage(): ReactNode {
  // Called for its effect alone: it has the page drawn again when the language changes.
  useLocale()
  // Made here: an element that stays the same isn't drawn again in another language.
  const vuzezRows = {
    vuzez_on_screen: <VuzezOnScreenRow />,
    vuzez_voice: <VoiceRows />,
    ocean_life: <OceanLifeRow />,
    vuzez_visits: <VuzezVisitsRow />,
    ocean_soundscape: <OceanSoundscapeRow />,
  }
  // The first section is marked ofEngine because its row writes to the engine's configuration,
  // while rows such as the density write with writeAppearance. ThemeColoursSection brings its own
  // RowsSection, so it stands here bare.
  return (
    <>
      <RowsSection title="settings.section.chat" rows={{ transcript_detail: <TranscriptDetailRow /> }} ofEngine />
      <RowsSection
        title="settings.section.appearance"
        rows={{
          theme: <ThemeRow />,
          contrast: <ContrastRow />,
          font: <FontRow />,
          editor_word_wrap: <WordWrapRow />,
          session_density: <DensityRow />,
          font_size: <FontSizeRow />,
        }}
      />
      <ThemeColoursSection />
      <AdvancedRows rows={['session_width', 'screen_reader', 'reduce_motion', 'language', ...Object.keys(vuzezRows)]}>
        <RowsSection title="settings.section.chat_layout" rows={{ session_width: <WidthRow /> }} />
        <RowsSection
          title="settings.section.accessibility"
          rows={{ screen_reader: <ScreenReaderRow />, reduce_motion: <ReduceMotionRow /> }}
        />
        <RowsSection title="settings.section.interface" rows={{ language: <LanguageRow /> }} />
        <RowsSection title="settings.section.ocean_vuzez" rows={vuzezRows} />
      </AdvancedRows>
    </>
  )
}
