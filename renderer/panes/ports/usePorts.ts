import { useEffect, useEffectEvent, useState } from 'react'
import type { HostApi } from '#core/bridge/hostApi.ts'
import { systemClock } from '#core/clock.ts'
import type { PortListener, PortsAnswer } from '#core/records/terminals.ts'
import { latest } from '#renderer/foundation/latest.ts'
import { useApp, useHost } from '#renderer/foundation/state/contexts.ts'
import { useConversationPart } from '#renderer/foundation/state/useConversation.ts'
import { useThreadFolder } from '#renderer/foundation/state/useThreadFolder.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { useToastManager } from '#renderer/kit/toast/toastManager.ts'
import { listenerStatus, portChangedText } from './listener.ts'

const askAgainMs = 3000

/** Where the programs of the conversation in view run; null is the window's folder. Undefined while that isn't known. */
export function usePortsPlace(): string | null | undefined {
  const readThread = useApp(({ readThread }) => readThread)
  const isRead = useApp(({ localRead }) => localRead)
  const isLoaded = useConversationPart(({ state }) => state.workspace !== null) ?? false
  const own = useThreadFolder()
  const window = useHost(({ state }) => state.workspace)
  if (readThread === null) return isRead ? null : undefined
  return isLoaded ? (own === window ? null : own) : undefined
}

/** Looks again and again, as long as somebody sees the page and there is something to see. */
export function usePorts(ports: NonNullable<HostApi['ports']>, show: (url: string) => void) {
  const place = usePortsPlace()
  const activeId = useApp(({ activeId }) => activeId)
  const { toaster } = useToastManager()
  const [held, setHeld] = useState<{ place: typeof place; answer: PortsAnswer | null }>({ place, answer: null })
  if (held.place !== place) setHeld({ place, answer: null })

  async function look(): Promise<PortsAnswer> {
    const answer = await ports.list(place ?? null).catch(() => ({ kind: 'unavailable' as const }))
    setHeld((before) => (before.place === place ? { place, answer } : before))
    return answer
  }
  const lookNow = useEffectEvent(look)
  useEffect(() => {
    if (place === undefined) return
    let cancel = () => {}
    let isOver = false
    async function follow() {
      cancel()
      if (document.hidden) return
      const { kind } = await lookNow()
      if (!isOver && kind === 'listening') cancel = systemClock.after(askAgainMs, () => void follow())
    }
    void follow()
    document.addEventListener('visibilitychange', follow)
    return () => {
      isOver = true
      cancel()
      document.removeEventListener('visibilitychange', follow)
    }
  }, [place])

  // Whoever has gone to another conversation no longer waits for a page.
  const [begin] = useState(latest)
  // biome-ignore lint/correctness/useExhaustiveDependencies: once for each
  useEffect(() => () => void begin(), [begin, activeId])

  /** Shows the page of a program, if that still is the one that the person has seen. */
  async function open(listener: PortListener) {
    const isLatest = begin()
    const now = listenerStatus(await look(), listener)
    if (!isLatest()) return
    if (now.kind === 'open') show(now.listener.url)
    else if (now.kind === 'changed') toaster.warning(portChangedText(listener.port))
    else toaster.warning(translate('ports.gone', { port: listener.port }))
  }
  return { answer: held.answer, open }
}
