/** The columns that stand side by side, with the borders between them that the person can move. */
import { type ReactNode, useEffectEvent, useLayoutEffect, useRef, useState } from 'react'
import type { PanelImperativeHandle } from 'react-resizable-panels'
import { useLayout } from '#renderer/foundation/state/contexts.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { useLocale } from '#renderer/foundation/texts/useLocale.tsx'
import { ResizableGroup, ResizablePanel, ResizeHandle } from '#renderer/kit/layout/panels/Resizable.tsx'
import { dividers } from '#renderer/shell/stores/elements.ts'
import { Center } from './Center.tsx'
import { Dock, type DockHost } from './docks.tsx'
import styles from './frame.module.css'

const widths = { sidebar: 268, panel: 320, widePanel: 560 }
const least = { left: 220, center: 360, right: 260 }

interface PanelRowProps {
  /** Null for a side that isn't in the row. */
  left: DockHost | null
  right: DockHost | null
  wide: boolean
  rightHandle: PanelImperativeHandle | null
  onRightHandle(handle: PanelImperativeHandle | null): void
}

export function PanelRow({ left, right, wide, rightHandle, onRightHandle }: PanelRowProps): ReactNode {
  useLocale()
  const medium = useLayout(({ medium }) => medium)
  const leftHandle = useRef<PanelImperativeHandle>(null)
  const usualRight = () => (wide ? Math.min(widths.widePanel, Math.round(0.45 * innerWidth)) : widths.panel)
  /** A side that comes back is as wide as the person has made it. */
  const chosen = useRef<{ left?: number; right?: number }>({}).current

  function remember(_: unknown, { isUserInteraction }: { isUserInteraction: boolean }) {
    if (!isUserInteraction) return
    // The panels have their new widths with the next frame.
    requestAnimationFrame(() => {
      if (leftHandle.current) chosen.left = chosenWidth(leftHandle.current, widths.sidebar)
      if (rightHandle) chosen.right = chosenWidth(rightHandle, usualRight())
    })
  }

  // The library brings back the widths that the same panels had the last time that they stood together.
  const takeWidths = useEffectEvent(() => {
    leftHandle.current?.resize(chosen.left ?? widths.sidebar)
    rightHandle?.resize(chosen.right ?? usualRight())
  })
  useLayoutEffect(() => {
    const frame = left || right ? requestAnimationFrame(() => takeWidths()) : 0
    return () => cancelAnimationFrame(frame)
  }, [left, right])

  function reset(side: 'left' | 'right') {
    chosen[side] = undefined
    if (side === 'left') leftHandle.current?.resize(widths.sidebar)
    else rightHandle?.resize(usualRight())
  }

  return (
    <ResizableGroup data-shell-row="" className={styles.row} onLayoutChanged={remember}>
      {left && (
        <>
          <Side id="left" host={left} width={chosen.left ?? widths.sidebar} handle={leftHandle} />
          <ResizeHandle
            id={dividers.left}
            label={translate('layout.resize_sidebar')}
            disableDoubleClick
            onDoubleClick={() => reset('left')}
          />
        </>
      )}
      <ResizablePanel id="center" minSize={medium ? least.center : 0} className={styles.column}>
        <Center />
      </ResizablePanel>
      {right && (
        <>
          <ResizeHandle
            id={dividers.right}
            label={translate('layout.resize_panel')}
            disableDoubleClick
            onDoubleClick={() => reset('right')}
          />
          <Side id="right" host={right} width={chosen.right ?? usualRight()} handle={onRightHandle} />
        </>
      )}
    </ResizableGroup>
  )
}

/** A side that is as wide as usual wasn't moved, and goes on taking the width that its pane wants. */
function chosenWidth(handle: PanelImperativeHandle, usual: number) {
  const { inPixels } = handle.getSize()
  return Math.abs(inPixels - usual) > 1 ? inPixels : undefined
}

interface SideProps {
  id: 'left' | 'right'
  host: DockHost
  /** That which it begins with. */
  width: number
  handle: Parameters<typeof ResizablePanel>[0]['panelRef']
}

function Side({ id, host, width, handle }: SideProps) {
  const [first] = useState(width)
  return (
    <ResizablePanel
      id={id}
      panelRef={handle}
      defaultSize={first}
      minSize={least[id]}
      groupResizeBehavior="preserve-pixel-size"
      className={styles.column}
    >
      <Dock host={host} className={styles.fill} />
    </ResizablePanel>
  )
}
