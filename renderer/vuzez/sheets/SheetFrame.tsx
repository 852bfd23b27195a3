/** What the Vuzez's sheets have in common: the way back, whose sheet it is, and one scroller. */
import { type ReactNode, useEffect, useRef } from 'react'
import { useLayout, useVuzezStatus } from '#renderer/foundation/state/contexts.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { useLocale } from '#renderer/foundation/texts/useLocale.tsx'
import { IconButton } from '#renderer/kit/button/Buttons.tsx'
import { isComposing, listen } from '#renderer/kit/core/page/dom.ts'
import { ArrowLeftIcon } from '#renderer/kit/icons/icons.ts'
import { ScrollArea } from '#renderer/kit/layout/scroll/ScrollArea.tsx'
import { CollapsedSidebarRail } from '#renderer/shell/slots.ts'
import { focusedElement, isOverlayOpen } from '#renderer/shell/stores/focus.ts'
import { closeVuzezSheet } from '#renderer/shell/stores/vuzezView.ts'
import { ESCAPE_KEY } from './escapeKey.ts'
import styles from './sheet.module.css'
import { useFocusBack } from './useFocusBack.ts'

interface SheetFrameProps {
  kind: 'soul' | 'memory'
  title: string
  /** Stays below while the rest scrolls. */
  foot?: ReactNode
  children: ReactNode
}

export function SheetFrame({ kind, title, foot, children }: SheetFrameProps): ReactNode {
  useLocale()
  const name = useVuzezStatus(({ name }) => name)
  // leftOpen alone is not enough: on a layout that is not medium the rail is shown even when
  // leftOpen is true.
  const hasSidebar = useLayout(({ medium, leftOpen }) => medium && leftOpen)
  const sheet = useRef<HTMLElement>(null)
  const heading = useRef<HTMLHeadingElement>(null)
  // The heading takes the focus when the sheet mounts, which its tabIndex of -1 allows without
  // making it a Tab stop.
  useFocusBack(sheet, heading)

  // The listener is added once for the life of the sheet. It needs no dependencies because it
  // reads the ref and the stores at the moment of the key press.
  useEffect(
    () =>
      listen(window, 'keydown', (event) => {
        // Escape belongs first to whoever has already handled it, to an input method that is
        // composing, and to an open overlay; closing here as well would take the whole sheet away
        // with one press.
        if (event.key !== 'Escape' || event.defaultPrevented || isComposing(event) || isOverlayOpen()) return
        const focused = focusedElement()
        // With nothing focused the key still closes the sheet; with the focus in some other part
        // of the window it is left to that part.
        if (focused && !sheet.current?.contains(focused)) return
        event.preventDefault()
        closeVuzezSheet()
      }),
    [],
  )

  return (
    <main
      ref={sheet}
      className={styles.sheet}
      aria-labelledby="vuzez-sheet-title"
      data-vuzez-center=""
      data-vuzez-sheet={kind}
    >
      <header className={styles.bar}>
        {!hasSidebar && <CollapsedSidebarRail />}
        <IconButton
          label={translate('your_vuzez.back')}
          icon={<ArrowLeftIcon />}
          onClick={closeVuzezSheet}
          data-vuzez-back=""
        />
        <span className="cut">{name}</span>
        <span aria-hidden>/</span>
        <h1 ref={heading} id="vuzez-sheet-title" tabIndex={-1}>
          {title}
        </h1>
        <kbd aria-hidden className="key" data-cap="">
          {ESCAPE_KEY}
        </kbd>
      </header>
      <ScrollArea className={styles.scroller} viewportLabel={title}>
        <div className={styles.page}>{children}</div>
      </ScrollArea>
      {foot}
    </main>
  )
}
