/*
 * Lets the person mark places on a picture and hands it on as an encoded image. Pointer and
 * keyboard feed the same two points, `start` and `at`, and the box between them joins `boxes` when
 * the drawing ends. After each render the canvas is painted anew from this state. Attaching then
 * reads the image from that canvas, so picture and boxes come out as one.
 */
import { type KeyboardEvent, type PointerEvent, type ReactNode, useLayoutEffect, useRef, useState } from 'react'
import type { MessageImage } from '#core/records/images.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { Button } from '#renderer/kit/button/Buttons.tsx'
import { ModalDialog } from '#renderer/kit/dialog/TitledDialog.tsx'
import styles from './annotate.module.css'
import {
  type Box,
  boxBetween,
  clampTo,
  drawBoxes,
  encodePicture,
  isBox,
  type Point,
  scaleForAnnotation,
} from './boxes.ts'

interface AnnotateDialogProps {
  picture: ImageBitmap
  onClose(): void
  /** Null: the picture is too heavy. */
  onAttach(image: MessageImage | null): void
}

/**
 * Directions of length one, which `hearKey` multiplies by its step. Any other key finds nothing
 * here.
 */
const arrows: Readonly<Record<string, Point>> = {
  ArrowLeft: { x: -1, y: 0 },
  ArrowRight: { x: 1, y: 0 },
  ArrowUp: { x: 0, y: -1 },
  ArrowDown: { x: 0, y: 1 },
}

/** A picture on which the person draws boxes round what they mean, by pointer or by keyboard. */
export function AnnotateDialog({ picture, onClose, onAttach }: AnnotateDialogProps): ReactNode {
  // Worked out once, so the boxes keep the pixels in which they were drawn.
  const [size] = useState(() => scaleForAnnotation(picture))
  const canvas = useRef<HTMLCanvasElement>(null)
  const [boxes, setBoxes] = useState<readonly Box[]>([])
  /** The corner of the box that is being drawn. */
  const [start, setStart] = useState<Point | null>(null)
  const [at, setAt] = useState<Point>({ x: size.width / 2, y: size.height / 2 })
  const [hasKeys, setKeys] = useState(false)
  // Derived, not stored: a start at (100, 80) and a pointer at (40, 120) give a box at (40, 80) of
  // 60 × 40.
  const open = start && boxBetween(start, at)

  // Without a list of dependencies, since nearly all state here is visible on the canvas. A layout
  // effect paints before the browser shows the frame.
  useLayoutEffect(() => {
    if (canvas.current) drawBoxes(canvas.current, picture, open ? [...boxes, open] : boxes, hasKeys ? at : null)
  })

  // `start` is cleared even if the box was too small to keep; otherwise the next movement would go
  // on drawing.
  function finish() {
    if (open && isBox(open)) setBoxes([...boxes, open])
    setStart(null)
  }
  function pointOf({ clientX, clientY, currentTarget }: PointerEvent) {
    // The canvas may be shown smaller than it is. Shown 800 wide with 1600 pixels, a point 200
    // from its left edge lies at 400.
    const shown = currentTarget.getBoundingClientRect()
    const x = ((clientX - shown.left) / shown.width) * size.width
    return clampTo(size, { x, y: ((clientY - shown.top) / shown.height) * size.height })
  }
  function hearKey(event: KeyboardEvent) {
    const arrow = arrows[event.key]
    // Tab, Escape and the rest pass on, so the dialog's own keys still work.
    if (!arrow && event.key !== ' ') return
    event.preventDefault()
    event.stopPropagation()
    setKeys(true)
    if (arrow) {
      // A width of 1600 gives steps of 27 pixels and a width of 60 the least, 4. With Shift it is
      // one pixel, for the exact edge.
      const step = event.shiftKey ? 1 : Math.max(4, Math.round(size.width / 60))
      setAt(clampTo(size, { x: at.x + arrow.x * step, y: at.y + arrow.y * step }))
    } else if (start) finish()
    else setStart(at)
  }
  function attach() {
    // Painted once more without the cross, which would otherwise be part of the picture after work
    // by keyboard.
    drawBoxes(canvas.current!, picture, boxes, null)
    onAttach(encodePicture(canvas.current!))
  }

  // The last limit in the canvas's style keeps its height within 58vh: 1600 × 800 may be 116vh
  // wide.
  const { width, height } = size
  return (
    <ModalDialog
      wide
      open
      onOpenChange={(isOpen) => isOpen || onClose()}
      title={translate('browser.annotate')}
      description={translate('browser.annotate_hint')}
      closeLabel={translate('action.cancel')}
      initialFocus={canvas}
      actions={
        <>
          <Button
            variant="ghost"
            disabled={boxes.length === 0 || start !== null}
            onClick={() => setBoxes(boxes.slice(0, -1))}
          >
            {translate('action.undo')}
          </Button>
          <Button variant="primary" disabled={start !== null} onClick={attach}>
            {translate('browser.screenshot_to_chat')}
          </Button>
        </>
      }
    >
      {/* biome-ignore lint/a11y/noInteractiveElementToNoninteractiveRole: one draws in it by keyboard, with keys of its own */}
      <canvas
        ref={canvas}
        {...size}
        tabIndex={0}
        role="application"
        aria-label={translate('browser.annotate')}
        className={styles.picture}
        style={{ width: `min(100%, ${width}px, ${(58 * width) / height}vh)` }}
        onPointerDown={(event) => {
          if (event.button !== 0) return
          // Movements and the release still arrive when the pointer leaves the canvas; `clampTo`
          // keeps the box at the edge.
          event.currentTarget.setPointerCapture(event.pointerId)
          setKeys(false)
          setAt(pointOf(event))
          // Both points begin in one place, so a mere click makes a box of 0 × 0, which `finish`
          // discards.
          setStart(pointOf(event))
        }}
        onPointerMove={(event) => start && !hasKeys && setAt(pointOf(event))}
        onPointerUp={() => !hasKeys && finish()}
        onPointerCancel={() => setStart(null)}
        onKeyDown={hearKey}
        onBlur={() => {
          // A box half drawn is given up with the focus, which also enables the dialog's buttons
          // again.
          setStart(null)
          setKeys(false)
        }}
      />
    </ModalDialog>
  )
}
