/**
 * The browser's developer tools for a foreign page. Its own browser has no windows, so that of the application shows them,
 * and what they ask goes through here: no port is open for it.
 */
import type { Clock } from '#core/clock.ts'
import { createSignal, type Off } from '#core/signal.ts'
import type { Session } from '#desktop/chromium/pipe/connection.ts'
import type { Opener } from '#desktop/chromium/windows/opener.ts'
import type { ShellWindow } from '#desktop/shell.ts'

const toolsAddress = 'devtools://devtools/bundled/devtools_app.html?ws=page'
const size = { width: 1000, height: 700 }
/** The tools themselves stop a page for moments, as it loads. */
const momentMs = 500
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
  clock: Clock
  opener(): Opener
  /** They were opened, or are closed. */
  changed(): void
}

/** Its session is null while it is still coming. */
interface ToolsWindow {
  session: Session | null
}

export type PageTools = ReturnType<typeof createTools>

export function createTools({ root, targetId, clock, opener, changed }: ToolsNeeds) {
  let window: ToolsWindow | null = null
  let inspected: Session | null = null
  const sessions = new Map<string | undefined, Session>()
  const held = createSignal()
  let holding = false
  let forgetPause: Off = () => {}

  function set(next: ToolsWindow | null) {
    window = next
    changed()
  }

  /** They may have been closed on their way, and called once more. */
  const isCurrent = (own: ToolsWindow) => window === own

  const run = (expression: string) => window?.session?.tell('Runtime.evaluate', { expression })
  const say = (message: Message) => run(`line.onmessage({ data: ${JSON.stringify(JSON.stringify(message))} })`)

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

  function hold() {
    holding = true
    held.tell()
    changed()
  }

  function letGo() {
    forgetPause()
    if (!holding) return
    holding = false
    changed()
  }

  function leave() {
    letGo()
    if (inspected && !inspected.ended) root.tell('Target.detachFromTarget', { sessionId: inspected.id })
    inspected = null
  }

  function close() {
    if (!window) return
    const { session } = window
    set(null)
    leave()
    session?.tell('Page.close')
  }

  function prepare(own: ToolsWindow, session: Session) {
    own.session = session
    session.tell('Runtime.enable')
    session.tell('Runtime.addBinding', { name: binding })
    session.tell('Page.addScriptToEvaluateOnNewDocument', { source: socket })
    session.on('Runtime.bindingCalled', ({ payload }) => {
      if (!isCurrent(own)) return
      if (payload) return void ask(payload)
      // They begin anew when they are loaded again.
      leave()
      root.tell('Target.attachToTarget', { targetId, flatten: true })
    })
    session.onEnded(() => isCurrent(own) && close())
  }

  return {
    get open() {
      return window !== null
    },
    get holding() {
      return holding
    },
    onHeld: held.on,
    async show(near: ShellWindow) {
      if (window) return
      const own: ToolsWindow = { session: null }
      set(own)
      const { x, y } = near.normalBounds
      try {
        await opener().open({
          url: 'about:blank',
          bounds: { x: x + aside, y: y + aside, ...size },
          focus: true,
          attached: (session) => prepare(own, session),
        })
      } catch (error) {
        if (isCurrent(own)) close()
        throw error
      }
      // Before its first, empty document is there, nothing that was asked of the window holds for the next.
      await own.session?.send('Page.enable').catch(() => {})
      if (isCurrent(own)) own.session?.tell('Page.navigate', { url: toolsAddress })
      else own.session?.tell('Page.close')
    },
    close,
    /** The page was attached once more, for them. */
    attached(session: Session) {
      inspected = session
      if (!window) return leave()
      join(session)
      session.on('Debugger.paused', () => {
        forgetPause()
        forgetPause = clock.after(momentMs, hold)
      })
      session.on('Debugger.resumed', letGo)
      // What it stood in is gone.
      session.on('Runtime.executionContextsCleared', letGo)
      run('line.onopen()')
    },
  }
}
