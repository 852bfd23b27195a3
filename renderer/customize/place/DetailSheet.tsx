/**
 * What is known of one thing of a list, beside that list. Where there is no room beside it, the sheet lies over the window.
 * The page draws it wherever it likes; it finds its place by itself.
 */
import { createContext, type ReactNode, use, useEffect, useEffectEvent, useRef } from 'react'
import { createPortal } from 'react-dom'
import { joinClasses } from '#renderer/foundation/page/joinClasses.ts'
import { useLayout } from '#renderer/foundation/state/contexts.ts'
import { Button } from '#renderer/kit/button/Buttons.tsx'
import { isComposing, listen } from '#renderer/kit/core/page/dom.ts'
import { Dialog, DialogBackdrop, DialogContent } from '#renderer/kit/dialog/dialogParts.tsx'
import { ArrowLeftIcon } from '#renderer/kit/icons/icons.ts'
import { ScrollArea } from '#renderer/kit/layout/scroll/ScrollArea.tsx'
import { classes } from '#renderer/kit/styled/classes.ts'
import { giveFocus } from '#renderer/shell/stores/elements.ts'
import { isOverlayOpen } from '#renderer/shell/stores/focus.ts'
import styles from './detail.module.css'
import { useWayBack } from './useWayBack.ts'

export const DetailHostContext = createContext<HTMLElement | null>(null)

export interface DetailSheetProps {
  /** What the sheet is about. */
  label: string
  /** The list it belongs to, on the button that leads back there. */
  back: string
  onClose(): void
  /** Stays below while the rest scrolls: what can be done with the thing. */
  footer?: ReactNode
  children: ReactNode
}

export function DetailSheet(props: DetailSheetProps): ReactNode {
  const host = use(DetailHostContext)
  const wide = useLayout(({ wide }) => wide)
  if (!wide) return <Over {...props} />
  return host ? createPortal(<Beside {...props} />, host) : <Beside {...props} />
}

function Beside(props: DetailSheetProps) {
  const { label, onClose } = props
  const sheet = useRef<HTMLElement>(null)
  useWayBack()
  useEffect(() => void giveFocus(sheet.current), [])
  const close = useEffectEvent(onClose)
  useEffect(() => {
    // First the sheet, then the place, wherever the focus is.
    const hear = (event: KeyboardEvent) => {
      if (event.key !== 'Escape' || isComposing(event) || event.defaultPrevented || isOverlayOpen()) return
      event.preventDefault()
      close()
    }
    return listen(window, 'keydown', hear)
  }, [])
  return (
    <aside
      ref={sheet}
      className={joinClasses('sheet', styles.detail)}
      aria-label={label}
      tabIndex={-1}
      data-customize-detail=""
    >
      <Inside {...props} />
    </aside>
  )
}

function Over(props: DetailSheetProps) {
  useWayBack()
  return (
    <Dialog open onOpenChange={(open) => open || props.onClose()}>
      <DialogBackdrop className={styles.scrim} />
      <DialogContent
        className={joinClasses(classes.overlay, styles.detail, styles.over)}
        aria-label={props.label}
        initialFocus="content"
        data-customize-detail=""
      >
        <Inside {...props} />
      </DialogContent>
    </Dialog>
  )
}

const Inside = ({ back, onClose, footer, children }: DetailSheetProps) => (
  <>
    <header>
      <Button variant="ghost" icon={<ArrowLeftIcon />} onClick={onClose}>
        {back}
      </Button>
    </header>
    <ScrollArea className={styles.scroller}>
      <div className={styles.body}>{children}</div>
    </ScrollArea>
    {footer && <footer>{footer}</footer>}
  </>
)
