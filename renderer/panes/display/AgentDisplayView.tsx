/** The screen of the computer that the agent works on. Whoever watches it presses nothing there. */
import { type ReactNode, type RefObject, useEffect, useRef, useState } from 'react'
import type { DisplayStream, PageGlobals } from '#core/bridge/hostApi.ts'
import { type Clock, systemClock } from '#core/clock.ts'
import type { MessageImage } from '#core/records/images.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { Notice } from '#renderer/kit/layout/pieces/Notice.tsx'
import { Skeleton } from '#renderer/kit/layout/pieces/Skeleton.tsx'
import { AnnotateButton } from '#renderer/panes/browser/annotate/AnnotateButton.tsx'
import { useMessage } from '#renderer/panes/browser/usePictureToMessage.ts'
import { DisplayFrameDecoder } from './decoder.ts'
import styles from './display.module.css'

/** The least time between two requests for what is new. */
const frameInterval = 1000 / 15
/**
 * Milliseconds from the end of a stream until another one is opened.
 */
const untilAgain = 3000

export function AgentDisplayView({ active, clock = systemClock }: { active: boolean; clock?: Clock }): ReactNode {
  const canvas = useRef<HTMLCanvasElement>(null)
  const { isSized, isDrawn, hasEnded } = useDisplay(canvas, active, clock)
  const message = useMessage()

  async function take(): Promise<MessageImage | null> {
    if (!message.find()) return null
    // A data URL has its base64 after the first comma; the part before it is dropped.
    const [, dataBase64 = ''] = canvas.current!.toDataURL('image/png').split(',')
    return { mime: 'image/png', dataBase64 }
  }
  return (
    <>
      <div className={styles.stage} data-browser-display={isSized ? '' : undefined} data-ended={hasEnded || undefined}>
        <canvas ref={canvas} width={1} height={1} role="img" aria-label={translate('browser.label')} />
        {(hasEnded || !isSized) && (
          <div className={styles.waiting}>
            <Notice tone={hasEnded ? 'warning' : 'info'}>
              {translate(hasEnded ? 'state.reconnecting' : 'browser.waiting')}
            </Notice>
            {!hasEnded && <Skeleton height={180} delay={200} />}
          </div>
        )}
      </div>
      <footer className={styles.tools}>
        {active && <AnnotateButton disabled={!isDrawn || hasEnded} take={take} attach={message.attach} />}
      </footer>
    </>
  )
}

const atFirst = { isSized: false, isDrawn: false, hasEnded: false }

/**
 * Keeps one stream open and draws it by asking: a drawn frame sets a timer, the timer calls
 * `request`, and that asks for the next. The first frame has to come unasked, since nothing else
 * starts this round. When a stream ends, `tries` goes up and the effect runs again with a new one.
 */
function useDisplay(canvas: RefObject<HTMLCanvasElement | null>, active: boolean, clock: Clock) {
  const [shown, setShown] = useState(atFirst)
  const [tries, setTries] = useState(0)
  // A ref, so that the effect below reads the latest value without closing and reopening the
  // stream when `active` changes.
  const isActive = useRef(active)
  const wake = useRef(() => {})

  // biome-ignore lint/correctness/useExhaustiveDependencies: each try opens another stream
  useEffect(() => {
    const display = (globalThis as Partial<PageGlobals>).ridavuzDisplay
    if (!display) return
    let stream: DisplayStream | null = null
    let size: readonly [width: number, height: number] | null = null
    let askedAt = 0
    let isOwed = false
    let isOver = false
    let cancel = () => {}

    function request() {
      if (!stream || !size || isOver) return
      // While nobody can see the screen the request is only noted. `wakeUp` makes it later;
      // without the note the round would stop for good.
      isOwed = document.hidden || !isActive.current
      if (isOwed) return
      askedAt = clock.elapsed()
      stream.more(...size)
    }
    // Runs once for a stream, whether the host, the decoder or a failed opening calls it. `cancel`
    // first stops a waiting request and then holds the retry, so unmounting stops that too.
    function end() {
      if (isOver) return
      isOver = true
      cancel()
      stream?.close()
      setShown((now) => ({ ...now, hasEnded: true }))
      cancel = clock.after(untilAgain, () => {
        setShown(atFirst)
        setTries((count) => count + 1)
      })
    }
    const decoder = new DisplayFrameDecoder(canvas.current!, {
      size(...now) {
        size = now
        setShown({ isSized: true, isDrawn: false, hasEnded: false })
      },
      frame() {
        // The same object back means no new render for the frames after the first.
        setShown((now) => (now.isDrawn ? now : { ...now, isDrawn: true }))
        cancel()
        // The time that the answer took counts towards the interval of about 67 ms: after 20 ms it
        // waits some 47 more, after 100 ms none.
        cancel = clock.after(Math.max(0, frameInterval - (clock.elapsed() - askedAt)), request)
      },
      fail: end,
    })
    const wakeUp = () => {
      if (isOwed) request()
    }
    wake.current = wakeUp
    document.addEventListener('visibilitychange', wakeUp)
    display
      .open((frame) => {
        if (isOver) return
        if (frame.kind === 'end') end()
        else decoder.push(frame.data)
      })
      .then((opened) => {
        // The effect may have been cleaned up while the stream was opening. The cleanup had
        // nothing to close then, so it is closed here.
        if (isOver) return opened?.close()
        stream = opened
        askedAt = clock.elapsed()
        if (!opened) end()
      }, end)
    return () => {
      isOver = true
      cancel()
      stream?.close()
      document.removeEventListener('visibilitychange', wakeUp)
    }
  }, [canvas, clock, tries])

  useEffect(() => {
    // Set before waking, because `request` reads it and would otherwise put the request off again.
    isActive.current = active
    if (active) wake.current()
  }, [active])
  return shown
}
