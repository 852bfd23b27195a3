/** A page of the agent that runs: by itself, without a network. */
import { type ReactNode, useEffect, useEffectEvent, useRef, useState } from 'react'
import { subscribeAppearance } from '#renderer/foundation/kept/appearance.ts'
import { ForeignFrame, type ForeignFrameHandle } from '#renderer/kit/foreign/ForeignFrame.tsx'
import { themeFor } from './widgetTheme.ts'

const readyWithinMs = 5000

interface LivePageProps {
  title: string
  html: string
  /** The page that would run it never came. */
  onFail(): void
  /** It has left its frame. */
  onLeave(): void
}

export function LivePage({ title, html, onFail, onLeave }: LivePageProps): ReactNode {
  const frame = useRef<ForeignFrameHandle>(null)
  const [isReady, setReady] = useState(false)

  const fail = useEffectEvent(onFail)
  // Runs from mounting until the page reports that it is ready. The cleanup stops the clock on
  // readiness and on unmounting alike, so a page that is already gone can't fail. The callback
  // goes through an effect event: a new onFail from the parent doesn't start the five seconds
  // again.
  useEffect(() => {
    if (isReady) return
    const timer = setTimeout(() => fail(), readyWithinMs)
    return () => clearTimeout(timer)
  }, [isReady])

  useEffect(() => {
    // Nothing is sent before readiness, since the render message in hear carries the theme along
    // with the html. From then on only changes of the look go out, computed afresh each time.
    if (!isReady) return
    const tell = () => frame.current?.send({ type: 'ridavuz:theme', ...themeFor(html) })
    const observer = new MutationObserver(tell)
    observer.observe(document.documentElement, { attributeFilter: ['data-theme', 'data-contrast'] })
    const stop = subscribeAppearance(tell)
    return () => {
      observer.disconnect()
      stop()
    }
  }, [isReady, html])

  function hear({ type }: Readonly<Record<string, unknown>>) {
    // Once the page is ready, another ready message changes nothing and doesn't render it again.
    if (type !== 'ridavuz:widget-ready' || isReady) return
    setReady(true)
    frame.current?.send({ type: 'ridavuz:widget-render', html, ...themeFor(html) })
  }
  return (
    <ForeignFrame ref={frame} title={title} shows={{ host: '/widget-host.html' }} onMessage={hear} onLeave={onLeave} />
  )
}
