/*
 * Lays out the one or two terminals that the split names, in panels that can be resized. The tabs
 * and the split come from above, and pointer or focus events in a panel report its side back. Each
 * panel picks a local or an engine screen by what its tab holds, and both kinds hand their title
 * and controls up under the tab's key.
 */
import { Fragment, type ReactNode, useEffect, useRef, useState } from 'react'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { ResizableGroup, ResizablePanel, ResizeHandle } from '#renderer/kit/layout/panels/Resizable.tsx'
import type { LocalTabs } from './localTabs.ts'
import type { ScreenControls } from './screen/TerminalScreen.tsx'
import { EngineTerminalScreen, LocalTerminalScreen } from './screens.tsx'
import type { TerminalSplit } from './split.ts'
import { engineKey, type TerminalTab } from './tabs.ts'
import styles from './terminal.module.css'
import type { EngineTabs } from './useEngineTabs.ts'

interface SplitScreensProps {
  tabs: readonly TerminalTab[]
  split: TerminalSplit
  local: LocalTabs
  engine: EngineTabs
  register(key: string, controls: ScreenControls | null): void
  /** The person has turned to the other half. */
  onSide(side: TerminalSplit['side']): void
  onClose(tab: TerminalTab): void
  /** The person has said yes to its end. */
  onEnd(id: string): Promise<boolean>
}

/**
 * In CSS pixels of the area itself, not of the window: at 520 the halves stack, at 521 they stand
 * side by side.
 */
const narrow = 520

/** One terminal, or two: side by side, and one above the other where there is no room for that. */
export function SplitScreens({ tabs, split, onSide, ...needs }: SplitScreensProps): ReactNode {
  const area = useRef<HTMLDivElement>(null)
  const [isNarrow, setNarrow] = useState(false)
  useEffect(() => {
    const sizes = new ResizeObserver(([entry]) => setNarrow(entry!.contentRect.width <= narrow))
    sizes.observe(area.current!)
    // The observer outlives renders and must be let go when the area unmounts.
    return () => sizes.disconnect()
  }, [])

  // A side whose key is null or matches no tab is left out, so a stale split still renders. With a
  // single side left, its panel starts at 100% instead of 50%. Primary comes first, which puts the
  // handle between the two panels.
  const shown = (['primary', 'secondary'] as const).flatMap((side) => {
    const tab = tabs.find(({ key }) => key === split[side])
    return tab ? [{ side, tab }] : []
  })
  return (
    <div ref={area} data-stacked={isNarrow ? '' : undefined} className={styles.screens}>
      <ResizableGroup orientation={isNarrow ? 'vertical' : 'horizontal'}>
        {shown.map(({ side, tab }) => (
          <Fragment key={side}>
            {side === 'secondary' && <ResizeHandle label={translate('terminal.resize_split')} />}
            <ResizablePanel
              id={side}
              defaultSize={shown.length > 1 ? '50%' : '100%'}
              minSize="20%"
              className={side === 'secondary' ? styles.second : undefined}
              onPointerDownCapture={() => onSide(side)}
              onFocusCapture={() => onSide(side)}
            >
              <TabScreen key={tab.key} tab={tab} {...needs} />
            </ResizablePanel>
          </Fragment>
        ))}
      </ResizableGroup>
    </div>
  )
}

/**
 * Keyed by its tab where it is used, so showing another tab in the same half mounts a fresh screen
 * instead of reusing the old one's state.
 */
function TabScreen({
  tab,
  local,
  engine,
  register,
  onClose,
  onEnd,
}: Omit<SplitScreensProps, 'tabs' | 'split' | 'onSide'> & { tab: TerminalTab }) {
  const { key, name } = tab
  const shared = {
    name,
    // Titles are stored by tab key for engine tabs too, although the local store keeps them.
    onTitle: (title: string) => local.setTitle(key, title),
    register: (controls: ScreenControls | null) => register(key, controls),
  }
  if (tab.local) {
    const ends = { onClose: () => onClose(tab), onEnd }
    return <LocalTerminalScreen {...shared} {...ends} terminal={tab.local} tabs={local} />
  }
  // Relies on a tab without a local terminal having an engine one.
  const terminal = tab.engine!
  // Moves from a lost terminal to its replacement. A terminal that isn't lost, or is missing, has
  // no replacement to go to, so nothing happens. Selecting the new key also asks for the focus
  // there.
  function follow() {
    if (terminal.lost === null || terminal.lost === 'missing') return
    engine.switchTo(terminal)
    local.select(engineKey(terminal.lost.replacement.id))
  }
  return <EngineTerminalScreen {...shared} terminal={terminal} engine={engine} onSwitch={follow} />
}
