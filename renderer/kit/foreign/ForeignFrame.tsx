/**
 * The one place where documents that others made are shown inside ours. They have no origin, and so none of ours: no
 * storage, no cookies, no way to the page around them but messages, which only their own frame can send here. Nor do they
 * get the focus while the person is elsewhere, in this page or in another frame.
 */
import { type ReactNode, type Ref, useEffectEvent, useImperativeHandle, useLayoutEffect, useRef, useState } from 'react'
import { useTypingKept } from './useTypingKept.ts'

/** Pages of the application that run what they are sent. The host serves them with a policy that leaves them no network. */
export type HostPage = '/widget-host.html' | '/mcp-app-host.html' | `${string}/plugin-host.html?${string}`

export interface ForeignFrameHandle {
  send(message: object): void
}

/** Whether the person has just pressed something where it comes from: what the browser says, and nobody can feign. */
type Message = MessageEvent & { userActivation?: UserActivation | null }

interface ForeignFrameProps {
  title: string
  /** A whole document, in which nothing runs; or the page that runs what it is sent. */
  shows: { document: string } | { host: HostPage }
  /** By which the host finds it. */
  name?: string
  /** That page is there. */
  onShow?(): void
  /** `isInside`: the person is in there, or was a moment ago. A page says so only if it lets the browser tell. */
  onMessage?(message: Readonly<Record<string, unknown>>, isInside: boolean): void
  /** What ran has sent its frame elsewhere, which is nowhere. */
  onLeave?(): void
  /** It has reached for the focus by itself, and didn't get it. */
  onReach?(): void
  ref?: Ref<ForeignFrameHandle>
}

export function ForeignFrame({ title, shows, name, ref, ...hears }: ForeignFrameProps): ReactNode {
  const { onShow, onMessage, onLeave, onReach } = hears
  const frame = useRef<HTMLIFrameElement>(null)
  useTypingKept(frame, onReach)
  const hear = useEffectEvent(({ source, origin, data, userActivation }: Message) => {
    const isOwn = source !== null && source === frame.current?.contentWindow && origin === 'null'
    const isInside = document.activeElement === frame.current || userActivation?.isActive === true
    if (isOwn && typeof data === 'object' && data !== null) onMessage?.(data, isInside)
  })
  useLayoutEffect(() => {
    const listener = (event: MessageEvent) => hear(event)
    addEventListener('message', listener)
    return () => removeEventListener('message', listener)
  }, [])
  useImperativeHandle(ref, () => ({ send: (message) => frame.current?.contentWindow?.postMessage(message, '*') }), [])

  const [visit, setVisit] = useState(0)
  const loads = useRef(0)
  const isStill = 'document' in shows
  function onLoad() {
    loads.current++
    if (loads.current === 1) return onShow?.()
    if (!isStill) return onLeave?.()
    // Somebody has followed a link in there: the document comes back.
    loads.current = 0
    setVisit(visit + 1)
  }
  const source = isStill ? { srcDoc: shows.document, sandbox: '' } : { src: shows.host, sandbox: 'allow-scripts' }
  const rights = { allow: "focus-without-user-activation 'none'", referrerPolicy: 'no-referrer' } as const
  return (
    // biome-ignore lint/plugin: the one component that the others are sent to
    <iframe {...source} key={visit} ref={frame} {...{ name, title }} {...rights} onLoad={onLoad} />
  )
}
