/** One app in its frame, from the page that waits for it to its end. What comes for it later reaches nobody. */
import { createStore } from 'zustand/vanilla'
import { type Clock, systemClock } from '#core/clock.ts'
import type { McpAppCall } from '#renderer/transcript/tools/slots.ts'
import { type BridgeContext, McpAppHostBridge, type Message } from './hostBridge.ts'
import { type McpAppPlacement, readMcpAppHostContext } from './hostContext.ts'

/** In px, under the call. */
export const FIRST_HEIGHT = 360
const LEAST_HEIGHT = 180
const MOST_HEIGHT = 680
/** So long an app may take to put its things away. */
const CLOSING_MS = 250
const CLOSING_ID = 'teardown-close'

export interface McpAppShown {
  /** It has started, and hears what happens. */
  isReady: boolean
  height: number
  /** It wants to open this: the person is asked first. */
  link: string | null
}

export interface McpAppSessionNeeds {
  /** What runs in the frame. */
  document: string
  placement: McpAppPlacement
  callTool: BridgeContext['onCallTool']
  clock?: Clock
}

export type McpAppSession = ReturnType<typeof createMcpAppSession>

export function createMcpAppSession({ document, placement, callTool, clock = systemClock }: McpAppSessionNeeds) {
  const store = createStore<McpAppShown>(() => ({ isReady: false, height: FIRST_HEIGHT, link: null }))
  const { getState: now, setState: set } = store
  let send: ((message: object) => void) | null = null
  let hasDocument = false
  let call: McpAppCall = {}
  const told = { input: '', result: '', cancelled: false }
  let finishClosing: (() => void) | null = null

  const post = (message: Message) => send?.({ jsonrpc: '2.0', ...message })
  const notify = (what: string, params: object) => post({ method: `ui/notifications/${what}`, params })

  function tellCall() {
    const { toolInput, toolResult, cancelled } = call
    if (!now().isReady) return
    if (toolInput && isNews('input', toolInput)) notify('tool-input', { arguments: toolInput })
    if (cancelled) {
      if (!told.cancelled) notify('tool-cancelled', {})
      told.cancelled = true
    } else if (toolResult && isNews('result', toolResult)) notify('tool-result', toolResult)
  }

  function isNews(what: 'input' | 'result', value: object) {
    const text = JSON.stringify(value)
    if (told[what] === text) return false
    told[what] = text
    return true
  }

  const context: BridgeContext = {
    placement,
    post,
    onInitialized() {
      set({ isReady: true })
      tellCall()
    },
    onResize(height) {
      if (typeof height !== 'number' || !Number.isFinite(height) || height <= 0) return
      set({ height: Math.min(MOST_HEIGHT, Math.max(LEAST_HEIGHT, Math.ceil(height))) })
    },
    // One question at a time, however often it asks.
    onOpenLink: (link) => now().link === null && set({ link }),
    onCallTool: callTool,
  }

  return {
    store,

    /** Where its frame listens. The answer ends it. */
    begin(to: (message: object) => void) {
      send = to
      return () => {
        if (now().isReady) post({ id: 'teardown', method: 'ui/resource-teardown', params: {} })
        finishClosing = send = null
        set({ isReady: false, link: null })
      }
    },

    hear(message: Message) {
      if (message.type === 'ridavuz:mcp-app-host-ready') {
        if (!hasDocument) send?.({ type: 'ridavuz:mcp-app-mount', html: document })
        hasDocument = true
      } else if (message.method === undefined && message.id === CLOSING_ID) finishClosing?.()
      else McpAppHostBridge(message, context)
    },

    follow(next: McpAppCall) {
      call = next
      tellCall()
    },

    tellLook() {
      if (now().isReady) notify('host-context-changed', readMcpAppHostContext(placement))
    },

    forgetLink: () => set({ link: null }),

    /** Lets the app put its things away first, for a moment. */
    close(onClosed: () => void) {
      if (finishClosing) return
      if (!now().isReady) return onClosed()
      const cancel = clock.after(CLOSING_MS, () => finishClosing?.())
      finishClosing = () => {
        cancel()
        finishClosing = null
        set({ isReady: false })
        onClosed()
      }
      post({ id: CLOSING_ID, method: 'ui/resource-teardown', params: {} })
    },
  }
}
