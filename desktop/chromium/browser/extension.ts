/**
 * The helper extension: a few lines that run inside the browser and reach what its debugging pipe can't (making
 * windows, their moves and focus, zoom, displays, notifications).
 */
import { createSignal, type Listen } from '#core/signal.ts'
import type { Session } from '#desktop/chromium/pipe/connection.ts'

export interface Extension {
  /** The profile that it and all pages of the application live in. */
  readonly profile: string | undefined
  call(source: string, ...values: unknown[]): Promise<unknown>
  readonly onEvent: Listen<[event: string, ...values: unknown[]]>
}

/** Answers once the extension runs. Its worker is attached, which also keeps the browser from putting it to sleep. */
export function createExtension(root: Session): { extension: Extension; ready: Promise<void> } {
  const heard = createSignal<[event: string, ...values: unknown[]]>()
  let worker: Session | null = null
  let ready = () => {}
  const running = new Promise<void>((done) => {
    ready = done
  })

  root.onAttached((session) => {
    if (session.target?.type !== 'service_worker') return
    if (!session.target.url.startsWith('chrome-extension://')) {
      session.tell('Runtime.runIfWaitingForDebugger')
      return
    }
    worker = session
    session.on('Runtime.bindingCalled', ({ payload }) => {
      const [event, ...values] = JSON.parse(payload) as [string, ...unknown[]]
      heard.tell(event, ...values)
    })
    session.tell('Runtime.enable')
    session.tell('Runtime.addBinding', { name: 'report' })
    session.tell('Runtime.runIfWaitingForDebugger')
    // Its interfaces appear a little after its first line has run.
    const wait = `new Promise((done) => {
      const look = () => (globalThis.chrome?.windows && globalThis.say ? done() : setTimeout(look, 2))
      look()
    })`
    void session.send('Runtime.evaluate', { expression: wait, awaitPromise: true }).then(
      () => ready(),
      () => {},
    )
  })

  return {
    ready: running,
    extension: {
      onEvent: heard.on,
      get profile() {
        return worker?.target?.browserContextId
      },
      async call(source, ...values) {
        if (!worker) throw new Error('The browser runs no extension.')
        const { result, exceptionDetails } = await worker.send('Runtime.evaluate', {
          expression: `(${source})(...${JSON.stringify(values)})`,
          awaitPromise: true,
          returnByValue: true,
        })
        if (exceptionDetails) throw new Error(exceptionDetails.exception?.description ?? exceptionDetails.text)
        return result.value
      },
    },
  }
}
