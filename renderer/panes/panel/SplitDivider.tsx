/** The border between two panes. It moves by pointer and by the arrow keys. */
import type { CSSProperties, KeyboardEvent, PointerEvent, ReactNode, RefObject } from 'react'
import { usePref } from '#renderer/foundation/kept/usePref.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import styles from './panel.module.css'

const isShare = (text: string): text is string => /^(?:[2-7]\d|80)$/.test(text)

export const clampShare = (percent: number): number => Math.min(80, Math.max(20, Math.round(percent)))

/** How much the first pane has of both, in percent. */
export function useShares() {
  const [text, setText] = usePref('workpane.splitPercent', isShare, '50')
  const percent = Number(text)
  return {
    percent,
    set: (percent: number) => setText(`${clampShare(percent)}`),
    style: { '--primary-share': percent / 100 } as CSSProperties,
  }
}

interface SplitDividerProps {
  area: RefObject<HTMLElement | null>
  shares: ReturnType<typeof useShares>
}

export function SplitDivider({ area, shares }: SplitDividerProps): ReactNode {
  /** One pane is above the other. */
  const isStacked = () => getComputedStyle(area.current!).getPropertyValue('--stacked').trim() === '1'

  function follow({ clientX, clientY }: PointerEvent) {
    const { left, top, width, height } = area.current!.getBoundingClientRect()
    if (isStacked()) return shares.set(((clientY - top) / height) * 100)
    const part = ((clientX - left) / width) * 100
    shares.set(getComputedStyle(area.current!).direction === 'rtl' ? 100 - part : part)
  }
  /** The browser's own goes up for more. */
  function pressArrow(event: KeyboardEvent) {
    const step = { ArrowDown: 1, ArrowUp: -1 }[event.key]
    if (!step || !isStacked()) return
    event.preventDefault()
    shares.set(shares.percent + step)
  }
  return (
    <input
      type="range"
      min={20}
      max={80}
      value={shares.percent}
      aria-label={translate('layout.resize_panel')}
      data-workspace-divider=""
      className={styles.divider}
      onKeyDown={pressArrow}
      onChange={({ target }) => shares.set(Number(target.value))}
      onPointerDown={(event) => {
        // The browser would set it by where its own track was pressed.
        event.preventDefault()
        event.currentTarget.focus()
        event.currentTarget.setPointerCapture(event.pointerId)
      }}
      onPointerMove={(event) => {
        if (event.currentTarget.hasPointerCapture(event.pointerId)) follow(event)
      }}
    />
  )
}
