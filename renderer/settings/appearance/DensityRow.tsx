/** How the list of sessions looks, tried on three of them before it is saved. */
import { type ReactNode, useState } from 'react'
import {
  APPEARANCE_DEFAULTS,
  type AppearancePrefs,
  SESSION_DENSITIES,
  useAppearance,
  writeAppearance,
} from '#renderer/foundation/kept/appearance.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { Button } from '#renderer/kit/button/Buttons.tsx'
import { SegmentedControl } from '#renderer/kit/button/SegmentedControl.tsx'
import { LabelledSlider } from '#renderer/kit/slider/Slider.tsx'
import { SettingRow } from '#renderer/shell/pieces/settings/rows.tsx'
import { buildSessionRowView } from '#renderer/sidebar/row/rowView.tsx'
import { sessionListStyles as list, sessionRowStyles as rows } from '#renderer/sidebar/styles.ts'
import { AppearanceOrigin } from './AppearanceOrigin.tsx'
import styles from './appearance.module.css'

/**
 * Pixels. The same bounds hold for the measured width and, spread as min and max, for the slider,
 * so the slider can't begin outside its range.
 */
const WIDTHS = { min: 220, max: 480 }

/**
 * The width of the real sidebar, rounded and then kept within the bounds: 300.4 gives 300, and 600
 * gives 480.
 */
function sidebarWidth(): number {
  // With `||` a width of 0, as of a sidebar that isn't laid out, falls back to 268 just as a
  // missing sidebar does.
  const width = document.querySelector('[data-sidebar]')?.getBoundingClientRect().width || 268
  return Math.min(WIDTHS.max, Math.max(WIDTHS.min, Math.round(width)))
}

/** Drawn anew when another window saves another one. */
export function DensityRow(): ReactNode {
  const { sessionDensity } = useAppearance()
  // Saving in this window changes the key too, so the trial density and the width of the preview
  // both begin again from the saved value and the sidebar.
  return <Density key={sessionDensity} saved={sessionDensity} />
}

/**
 * The chosen density stays in this component until Save writes it. Save shows only while the
 * choice differs from the saved one, and the origin speaks of the saved value, not of the one
 * being tried.
 */
function Density({ saved }: { saved: AppearancePrefs['sessionDensity'] }) {
  const [density, setDensity] = useState(saved)
  // Passed as a function, so the sidebar is measured once, on the first draw. The slider then
  // changes only the width of the preview's list; the sidebar itself stays as it is.
  const [width, setWidth] = useState(sidebarWidth)
  const resize = translate('layout.resize_sidebar')
  return (
    <SettingRow
      id="session_density"
      label={translate('settings.row.session_density')}
      origin={<AppearanceOrigin saved={saved !== APPEARANCE_DEFAULTS.sessionDensity} preview />}
      control={
        <>
          {density !== saved && (
            <Button onClick={() => writeAppearance({ sessionDensity: density })}>{translate('editor.save')}</Button>
          )}
          <SegmentedControl
            aria-label={translate('settings.row.session_density')}
            value={density}
            onValueChange={(chosen) => setDensity(chosen)}
            options={SESSION_DENSITIES.map((value) => ({ value, label: translate(`settings.density.${value}`) }))}
          />
        </>
      }
      below={
        <div className={styles.density}>
          <ul aria-label={translate('artifacts.kind.preview')} style={{ width }}>
            {samples().map((sample) => {
              // The samples go through the sidebar's own row builder with the density on trial, so
              // the preview follows that code when it changes.
              const { body, shape } = buildSessionRowView({ ...sample, density })
              return (
                <li key={sample.title} className={`${rows.item} ${list.session}`} data-density={density}>
                  <div className={shape}>{body}</div>
                </li>
              )
            })}
          </ul>
          <div className={styles.width}>
            <span aria-hidden>{resize}</span>
            <LabelledSlider label={resize} value={width} onValueChange={setWidth} {...WIDTHS} />
          </div>
        </div>
      }
    />
  )
}

/** A path that is too long, words that are wider, and a short name. */
function samples() {
  // One moment serves all samples: updatedAt is 120 000 ms before it, so every row is exactly two
  // minutes old, however long drawing takes.
  const now = Date.now()
  // The title is also the key of the list item, so no two samples may share one. The remaining
  // fields are fixed, to let the rows differ only in title, state and mark.
  const sample = (title: string, state: 'running' | 'needs_you' | 'resting', mark: 'lantern' | null) => ({
    title,
    state: { state, mark, word: translate(`state.${state}`) },
    seat: { kind: 'native', key: 'native' } as const,
    display: { folder: true, time: true, branch: false, model: false },
    place: 'ridavuz-app',
    updatedAt: new Date(now - 120_000).toISOString(),
    now,
    ...{ local: true, dated: true, archived: false, acknowledged: false, failed: false, unreachable: false },
    ...{ unread: 0, branch: null, prNumber: null, modelLabel: null },
  })
  return [
    sample('desktop/release/qualification/checklist.md', 'running', null),
    sample('发布说明・デスクトップ版.md', 'needs_you', 'lantern'),
    sample('README.md', 'resting', null),
  ]
}
