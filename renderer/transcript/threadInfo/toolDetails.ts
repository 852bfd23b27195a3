/** Whether thoughts and steps begin open. It is a setting of the Engine, read once for all rows of a page. */
import { useEffect, useSyncExternalStore } from 'react'
import type { Off } from '#core/signal.ts'
import { keepConfigRead } from '#renderer/foundation/engine/configChanged.ts'
import { type EngineHost, look } from '#renderer/foundation/failure/ask.ts'
import { useHost } from '#renderer/foundation/state/contexts.ts'

export interface ToolDetails {
  thoughts: boolean
  steps: boolean
}

export function createToolDetails() {
  const listeners = new Set<() => void>()
  let details: ToolDetails = { thoughts: false, steps: false }
  let host: EngineHost | null = null
  // 'once' is a read under way, 'again' the same with a signal since: however many signals come
  // meanwhile, one more read follows.
  let reading: 'no' | 'once' | 'again' = 'no'
  let stopListening: Off | null = null

  async function read(asked: EngineHost) {
    const config = await look(asked, 'GET /v1/config')
    const shown = config?.show_tool_details === true
    // Dropped when the read failed, when the host has changed since it was asked, or when nothing
    // differs. Keeping the same object in the last case keeps useSyncExternalStore from drawing
    // again.
    if (!config || host !== asked || shown === details.steps) return
    details = { thoughts: shown, steps: shown }
    // Walks a copy, since a listener may unsubscribe while it is called.
    for (const listener of [...listeners]) listener()
  }

  function refresh() {
    if (!host) return
    if (reading !== 'no') {
      reading = 'again'
      return
    }
    reading = 'once'
    void read(host).finally(() => {
      // Remembered before the reset: with reading still at 'again', refresh would only mark it
      // once more and never ask.
      const isStale = reading === 'again'
      reading = 'no'
      if (isStale) refresh()
    })
  }

  return {
    get: () => details,
    subscribe(listener: () => void): Off {
      listeners.add(listener)
      stopListening ??= keepConfigRead(refresh)
      return () => {
        // A second call of the same Off does nothing; the last listener to leave ends the
        // listening.
        if (!listeners.delete(listener) || listeners.size > 0) return
        stopListening?.()
        stopListening = null
      }
    },
    /** Only an Engine that is ready is asked. */
    setHost(api: EngineHost, isReady: boolean) {
      // Every row calls this with the same values; only a change gets past here and leads to a
      // read.
      if (isReady === (host === api)) return
      host = isReady ? api : null
      refresh()
    },
  }
}

const toolDetails = createToolDetails()

export function useToolDetails(): ToolDetails {
  const api = useHost(({ api }) => api)
  const isReady = useHost(({ state }) => state.engine.state === 'ready')
  const details = useSyncExternalStore(toolDetails.subscribe, toolDetails.get)
  useEffect(() => toolDetails.setHost(api, isReady), [api, isReady])
  return details
}
