/**
 * The browser's developer tools for a foreign page. Its own browser has no windows, so that of the application shows them,
 * and what they ask goes through here: no port is open for it.
 */
import type { Session } from '#desktop/chromium/pipe/connection.ts'
import type { Opener } from '#desktop/chromium/windows/opener.ts'
import type { ShellWindow } from '#desktop/shell.ts'

const toolsAddress = 'devtools://devtools/bundled/devtools_app.html?ws=page'
const size = { width: 1000, height: 700 }
/** So far from the window's corner that both can be seen. */
const aside = 48

/** In their window the place of a connection over the network is taken by this. */
const binding = 'say'
const socket = `globalThis.WebSocket = class {
  constructor() {
    globalThis.line = this
    ${binding}('')
  }
  send(text) {
    ${binding}(text)
  }
  close() {}
}`

interface Message {
  id?: number
  method?: string
  params?: unknown
  result?: unknown
  error?: { code: number; message: string }
  /** Of a frame or worker below the page. */
  sessionId?: string
}

export interface ToolsNeeds {
  /** Of the page's browser. */
  root: Session
  targetId: string
  opener(): Opener
  /** They were opened, or are closed. */
  changed(): void
}

export function createTools({ root, targetId, opener, changed }: ToolsNeeds) {
  let isOpen = false
  let window: Session | null = null
  let inspected: Session | null = null
  const sessions = new Map<string | undefined, Session>()

  function set(open: boolean) {
    if (isOpen === open) return
    isOpen = open
    changed()
  }

  const say = (message: Message) => {
    const data = JSON.stringify(JSON.stringify(message))
    window?.tell('Runtime.evaluate', { expression: `line.onmessage({ data: ${data} })` })
  }

  async function ask(text: string) {
    const { id, method, params, sessionId } = JSON.parse(text) as Message
    const session = sessions.get(sessionId)
    try {
      if (!session) throw new Error('The target is gone.')
      say({ id, result: await session.send(method as 'Page.enable', params as undefined), sessionId })
    } catch (error) {
      say({ id, error: { code: -32_000, message: (error as Error).message }, sessionId })
    }
  }

  function join(session: Session, sessionId?: string) {
    sessions.set(sessionId, session)
    session.onEvent((method, params) => say({ method, params, sessionId }))
    session.onAttached((below) => join(below, below.id))
    session.onEnded(() => sessions.delete(sessionId))
  }

  function leave() {
    if (inspected && !inspected.ended) root.tell('Target.detachFromTarget', { sessionId: inspected.id })
    inspected = null
  }

  function close() {
    set(false)
    window?.tell('Page.close')
  }

  return {
    get open() {
      return isOpen
    },
    async show(near: ShellWindow) {
      if (isOpen) return
      set(true)
      const { x, y } = near.normalBounds
      try {
        await opener().open({
          url: 'about:blank',
          bounds: { x: x + aside, y: y + aside, ...size },
          focus: true,
          attached(session) {
            window = session
            session.tell('Runtime.enable')
            session.tell('Runtime.addBinding', { name: binding })
            session.tell('Page.addScriptToEvaluateOnNewDocument', { source: socket })
            session.on('Runtime.bindingCalled', ({ payload }) => {
              if (payload) return void ask(payload)
              // They begin anew when they are loaded again.
              leave()
              root.tell('Target.attachToTarget', { targetId, flatten: true })
            })
            session.onEnded(() => {
              window = null
              leave()
              set(false)
            })
          },
        })
      } catch (error) {
        set(false)
        throw error
      }
      // Before its first, empty document is there, nothing that was asked of the window holds for the next.
      await window?.send('Page.enable').catch(() => {})
      // Somebody may have closed them on their way.
      if (isOpen) window?.tell('Page.navigate', { url: toolsAddress })
      else close()
    },
    close,
    /** The page was attached once more, for them. */
    attached(session: Session) {
      inspected = session
      join(session)
      window?.tell('Runtime.evaluate', { expression: 'line.onopen()' })
    },
  }
}
