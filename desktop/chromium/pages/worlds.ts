/** Calls functions in a page: in its own world, or in one that shares its elements but none of its code. */
import { randomBytes } from 'node:crypto'
import { createSignal, type Listen } from '#core/signal.ts'
import type { Wire } from '#desktop/chromium/bridge/wire.ts'
import type { Apart } from '#desktop/chromium/inside.ts'
import type { Session } from '#desktop/chromium/pipe/connection.ts'
import type { Frames } from './frames.ts'

export interface Worlds extends Apart {
  inPage(source: string, values: unknown[]): Promise<unknown>
  readonly onMessage: Listen<[message: unknown]>
}

export function createWorlds(session: Session, frames: Frames, wire: Wire): Worlds {
  const heard = createSignal<[unknown]>()
  const binding = `_${randomBytes(8).toString('hex')}`
  const worldName = 'shell'
  // A promise rather than a number, so calls that overlap share one isolated world. Null means
  // that the next call has to make one.
  let apart: Promise<number> | null = null

  // The function exists only in contexts that bear this world's name, so the page's own scripts
  // don't find it.
  session.tell('Runtime.addBinding', { name: binding, executionContextName: worldName })
  session.on('Runtime.bindingCalled', ({ name, payload }) => {
    // Calls of the wire's binding arrive on this same session, and the random name tells them
    // apart.
    if (name === binding) heard.tell(JSON.parse(payload))
  })
  // The isolated world goes with the other contexts, and its old number would no longer lead
  // anywhere. The next call makes a new one.
  session.on('Runtime.executionContextsCleared', () => {
    apart = null
  })

  async function run(context: number, source: string, values: unknown[]) {
    const { result, exceptionDetails } = await session.send('Runtime.callFunctionOn', {
      executionContextId: context,
      functionDeclaration: source,
      arguments: values.map((value) => ({ value })),
      awaitPromise: true,
      returnByValue: true,
    })
    if (exceptionDetails) throw new Error(exceptionDetails.exception?.description ?? exceptionDetails.text)
    return result.value as unknown
  }

  return {
    onMessage: heard.on,
    inPage: async (source, values) =>
      run(await wire.world(), `function (...values) { return (${source})(...values) }`, values),
    async call(source, ...values) {
      await wire.world()
      apart ??= session
        .send('Page.createIsolatedWorld', { frameId: frames.main.id, worldName })
        .then(({ executionContextId }) => executionContextId)
      // The text of a function that `source` receives as its first argument, before the values. A
      // binding takes a single string, so messages travel as JSON and are parsed again before
      // `onMessage` tells of them.
      const say = `(message) => globalThis[${JSON.stringify(binding)}](JSON.stringify(message))`
      return run(await apart, `function (...values) { return (${source})(${say}, ...values) }`, values)
    },
  }
}
