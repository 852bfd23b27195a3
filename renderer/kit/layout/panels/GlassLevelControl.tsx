/*
 * Offers the glass levels as a segmented control and passes the pick to `setGlassLevel`, with null
 * in place of a level that equals the fallback. While the level is forced, the control is disabled
 * and a note, tied to it by `aria-describedby`, is shown below.
 */
import { type ReactNode, useId } from 'react'
import { GLASS_LEVELS, setGlassLevel, useGlassLevel } from '#renderer/foundation/page/look/glass.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { useLocale } from '#renderer/foundation/texts/useLocale.tsx'
import { SegmentedControl } from '#renderer/kit/button/SegmentedControl.tsx'
import styles from './glassLevel.module.css'

/** How much shines through what floats. Who picks what the system would have taken goes on following the system. */
export function GlassLevelControl({ labelledBy }: { labelledBy?: string }): ReactNode {
  // Called for its subscription: `translate` is a plain function, so the texts need a new render
  // when the language changes.
  useLocale()
  const { level, forced, fallback } = useGlassLevel()
  const noteId = useId()
  return (
    <div className={styles.control} data-glass-control={level} data-forced={forced ? '' : undefined}>
      <SegmentedControl
        aria-label={labelledBy ? undefined : translate('glass.label')}
        aria-labelledby={labelledBy}
        aria-describedby={forced ? noteId : undefined}
        value={level}
        disabled={forced}
        options={GLASS_LEVELS.map((value) => ({ value, label: translate(`glass.${value}`) }))}
        onValueChange={(next) => setGlassLevel(next === fallback ? null : next)}
      />
      {forced ? (
        <p id={noteId} className={styles.note}>
          {translate('glass.forced')}
        </p>
      ) : null}
    </div>
  )
}
