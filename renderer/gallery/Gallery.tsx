/** Every component in its states, side by side: to look at both themes and every glass level without driving the program. */
import { type ReactNode, useEffect, useLayoutEffect, useState } from 'react'
import { useGlassLevel } from '#renderer/foundation/page/look/glass.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { useLocale } from '#renderer/foundation/texts/useLocale.tsx'
import { SegmentedControl } from '#renderer/kit/button/SegmentedControl.tsx'
import { GlassLevelControl } from '#renderer/kit/layout/panels/GlassLevelControl.tsx'
import { ScrollArea } from '#renderer/kit/layout/scroll/ScrollArea.tsx'
import { ChoiceBlocks } from './ChoiceBlocks.tsx'
import { FeedbackBlocks } from './FeedbackBlocks.tsx'
import { installForcedStateRules } from './forcedStates.ts'
import { FURTHER_ROWS } from './furtherRows.tsx'
import styles from './gallery.module.css'
import { MemoryBlock } from './MemoryBlock.tsx'
import { OverlayTriggers } from './OverlayTriggers.tsx'
import { Panel, Wall } from './pieces.tsx'
import { ReferenceBlocks } from './ReferenceBlocks.tsx'
import { SessionBlocks } from './SessionBlocks.tsx'
import { GALLERY_STATES, StateGrid } from './StateGrid.tsx'
import { StaticBlocks } from './StaticBlocks.tsx'
import { type Theme, themeOptions } from './samples.ts'
import { STATE_GRID_ROWS } from './stateRows.tsx'

/** The theme of this page alone: nothing is stored. */
function usePageTheme() {
  // This is the live dataset of the root element, not a copy, but only the first render's reading
  // counts: useState ignores its argument afterwards.
  const { dataset } = document.documentElement
  // Anything but 'light' gives dark, a missing attribute too.
  const [theme, setTheme] = useState<Theme>(dataset['theme'] === 'light' ? 'light' : 'dark')
  // A layout effect runs before the browser paints, so the page isn't seen in the old theme after
  // a switch. The first run writes back what was read, or 'dark' where nothing was set.
  useLayoutEffect(() => {
    document.documentElement.dataset['theme'] = theme
  }, [theme])
  // Keeps the pair a tuple. As a plain array, either element could be the theme or its setter to
  // the compiler.
  return [theme, setTheme] as const
}

/**
 * The theme lives in this component's state and goes three ways: to the root element through the
 * hook, to data-gallery-theme, and to StaticBlocks, whose creatures restart with it. The glass
 * level is only read here, for data-gallery-glass. GlassLevelControl gets no value or setter from
 * this component.
 */
export function Gallery(): ReactNode {
  useLocale()
  const [theme, setTheme] = usePageTheme()
  const { level } = useGlassLevel()
  // Runs once for each mount, before the first paint. React runs the layout effects of children
  // first, so the cells have marked their controls by the time the rules go in. The function is
  // handed over as it is, so what it returns counts as the effect's cleanup.
  useLayoutEffect(installForcedStateRules, [])
  useEffect(() => {
    document.title = translate('gallery.title')
  }, [])

  // StateGrid appears twice: first with its six usual states, then with 'error' as a seventh
  // column for the further rows.
  return (
    <main className={`water ${styles.gallery}`} data-gallery="" data-gallery-theme={theme} data-gallery-glass={level}>
      <header className={styles.bar}>
        <h1>{translate('gallery.title')}</h1>
        <span className="space" />
        <span id="gallery-theme">{translate('gallery.theme')}</span>
        <SegmentedControl<Theme>
          aria-labelledby="gallery-theme"
          options={themeOptions()}
          value={theme}
          onValueChange={setTheme}
        />
        <span id="gallery-glass">{translate('glass.label')}</span>
        <GlassLevelControl labelledBy="gallery-glass" />
      </header>
      <ScrollArea viewportLabel={translate('gallery.title')}>
        <div className={styles.panels}>
          <Panel name="states">
            <StateGrid rows={STATE_GRID_ROWS} />
          </Panel>
          <Panel name="overlays" heading={translate('gallery.overlays')}>
            <OverlayTriggers />
          </Panel>
          <Panel name="statics">
            <StaticBlocks theme={theme} />
          </Panel>
          <Panel name="sessions">
            <SessionBlocks />
          </Panel>
          <Panel name="memory" heading={translate('your_vuzez.memory')}>
            <MemoryBlock />
          </Panel>
          <Panel name="further" heading={translate('gallery.further')}>
            <StateGrid rows={FURTHER_ROWS} states={[...GALLERY_STATES, 'error']} />
            <Wall>
              <ChoiceBlocks />
              <FeedbackBlocks />
              <ReferenceBlocks />
            </Wall>
          </Panel>
        </div>
      </ScrollArea>
    </main>
  )
}
