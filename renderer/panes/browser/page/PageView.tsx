/*
 * Draws the pictures that come from the host onto a canvas, and sends what a person does in the
 * textarea back through the same stream. One effect holds both directions: it opens the stream,
 * gives its send to followHands, and ends both when the page is no longer seen or the component
 * goes. What arrives passes through show, which sets the cursor on the field, since the field is
 * what the pointer meets.
 */
import { type CSSProperties, type ReactNode, useEffect, useEffectEvent, useRef } from 'react'
import type { PageGlobals } from '#core/bridge/hostApi.ts'
import type { ViewApi, ViewSight } from '#core/bridge/viewApi.ts'
import { isMac } from '#renderer/foundation/state/shared/platform.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { followHands, type HandsNeeds } from './hands.ts'
import styles from './page.module.css'
import { isWindowKey } from './windowKeys.ts'

/**
 * Has to match the data-browser-field attribute on the textarea below.
 */
export const pageField = '[data-browser-field]'

interface PageViewProps {
  /** For those who don't see it. */
  name: string
  /** While nobody looks, no picture comes. */
  isSeen: boolean
  /** It has asked something, and hears nothing else before it has its answer. */
  isWaiting: boolean
  style: CSSProperties
  onTouch: HandsNeeds['onTouch']
}

/** The picture of the page in front, and the person's hands in it. */
export function PageView({ name, isSeen, isWaiting, style, onTouch }: PageViewProps): ReactNode {
  const canvas = useRef<HTMLCanvasElement>(null)
  const field = useRef<HTMLTextAreaElement>(null)
  // Calls the onTouch of the latest render without being a dependency of the effect, so a new
  // callback doesn't close and reopen the stream.
  const touch = useEffectEvent(onTouch)

  useEffect(() => {
    const view: ViewApi | undefined = (globalThis as Partial<PageGlobals>).ridavuzView
    if (!view || !isSeen) return
    const stream = view.open((sight) => show(sight, canvas.current!, field.current!))
    const stopHands = followHands(field.current!, {
      send: stream.send,
      isForWindow: (event) => isWindowKey(event, isMac),
      onTouch: (how) => touch(how),
    })
    return () => {
      stopHands()
      stream.close()
    }
  }, [isSeen])

  return (
    <div className={styles.page} style={style} inert={isWaiting}>
      <canvas ref={canvas} />
      <textarea
        ref={field}
        aria-label={name}
        aria-description={translate('browser.leave_key')}
        aria-keyshortcuts="F6"
        autoCapitalize="off"
        autoComplete="off"
        autoCorrect="off"
        spellCheck={false}
        data-browser-field=""
      />
    </div>
  )
}

async function show(sight: ViewSight, canvas: HTMLCanvasElement, field: HTMLElement) {
  if (sight.kind === 'cursor') field.style.cursor = sight.cursor
  else if (sight.kind === 'empty') canvas.width = canvas.height = 0
  else {
    // Decoding comes before the resize: setting a canvas's width or height clears it, so the old
    // picture stays until the new one can be drawn.
    const picture = await createImageBitmap(new Blob([sight.data]))
    canvas.width = sight.width
    canvas.height = sight.height
    canvas.getContext('2d')!.drawImage(picture, 0, 0)
    picture.close()
  }
}
