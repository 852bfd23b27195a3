/**
 * The helper extension: a few lines that run inside the browser and reach what its debugging pipe can't (making
 * windows, their moves and focus, zoom, displays, notifications).
 */
import { type Clock, pause } from '#core/clock.ts'
import { createSignal, type Listen } from '#core/signal.ts'
import type { Session } from '#desktop/chromium/pipe/connection.ts'

export interface Extension {
  /** It runs. */
  readonly ready: Promise<void>
  /** The profile that it and all pages of the application live in. */
  readonly profile: string | undefined
  call(source: string, ...values: unknown[]): Promise<unknown>
  readonly onEvent: Listen<[event: string, ...values: unknown[]]>
}

const restartPatience = 5_000

/**
 * Its worker is attached, which also keeps the browser from putting it to sleep; should it begin anew nevertheless, calls
 * wait for the new one.
 */
export function createExtension(root: Session, clock: Clock): Extension {
  const heard = createSignal<[event: string, ...values: unknown[]]>()
  const began = createSignal()
  let worker: Session | null = null
  let profile: string | undefined

  root.onAttached((session) => {
    if (session.target?.type !== 'service_worker') return
    if (session.target.url.startsWith('chrome-extension://')) {
      session.on('Runtime.bindingCalled', ({ payload }) => {
        const [event, ...values] = JSON.parse(payload) as [string, ...unknown[]]
        if (event !== 'began') return heard.tell(event, ...values)
        worker = session
        profile = session.target?.browserContextId
        began.tell()
      })
      session.tell('Runtime.enable')
      session.tell('Runtime.addBinding', { name: 'report' })
    }
    session.tell('Runtime.runIfWaitingForDebugger')
  })

  async function running(): Promise<Session> {
    if (worker && !worker.ended) return worker
    await new Promise<void>((done, failed) => {
      const off = began.on(() => {
        off()
        done()
      })
      void pause(clock, restartPatience).then(() => failed(new Error('The browser runs no extension.')))
    })
    return worker!
  }

  return {
    ready: new Promise((done) => void began.on(done)),
    onEvent: heard.on,
    get profile() {
      return profile
    },
    async call(source, ...values) {
      const session = await running()
      const { result, exceptionDetails } = await session.send('Runtime.evaluate', {
        expression: `(${source})(...${JSON.stringify(values)})`,
        awaitPromise: true,
        returnByValue: true,
      })
      if (exceptionDetails) throw new Error(exceptionDetails.exception?.description ?? exceptionDetails.text)
      return result.value
    },
  }
}
