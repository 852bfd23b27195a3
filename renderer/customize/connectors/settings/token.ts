/**
 * Access tokens lie with the host, which gives them to the Engine when that starts. So a new one needs new Engines, and those
 * wait until no work is under way.
 */
import type { HostApi } from '#core/bridge/hostApi.ts'
import { type Clock, systemClock } from '#core/clock.ts'
import { useStore } from 'zustand'
import { createStore } from 'zustand/vanilla'

const MOST_PATIENCE_MS = 90_000
/** An Engine that hasn't gone by then has already come back. */
const LEAVING_MS = 5000

export type RestartApi = Pick<HostApi, 'state' | 'onState'>

/** Ends when the Engine answers again, or no longer waits for it. */
export function awaitConnectorRestart(
  api: RestartApi,
  name: string,
  onChanged: (name: string) => void,
  alive: () => boolean = () => true,
  clock: Clock = systemClock,
): Promise<void> {
  return new Promise((done) => {
    let wasAway = false
    let isTold = false
    const off = api.onState(({ engine }) => {
      isTold = true
      if (engine.state !== 'ready') wasAway = true
      else if (wasAway) end()
    })
    // It may have gone before anybody listened. What is answered can be older than what was told.
    api.state().then(
      ({ engine }) => {
        wasAway ||= !isTold && engine.state !== 'ready'
      },
      () => {},
    )
    const cancels = [clock.after(LEAVING_MS, () => wasAway || end()), clock.after(MOST_PATIENCE_MS, end)]

    function end() {
      off()
      for (const cancel of cancels) cancel()
      if (alive()) onChanged(name)
      done()
    }
  })
}

/** The connectors whose token waits for new Engines. */
const waiting = createStore<{ names: readonly string[] }>(() => ({ names: [] }))

export const useWaitingTokens = (): readonly string[] => useStore(waiting, ({ names }) => names)

export const forgetWaitingToken = (name: string): void =>
  waiting.setState(({ names }) => ({ names: names.filter((one) => one !== name) }))

/** Work may go on for as long as it likes, and the person be elsewhere when it ends. */
export function noteWaitingToken(api: Pick<RestartApi, 'onState'>, name: string): void {
  forgetWaitingToken(name)
  waiting.setState(({ names }) => ({ names: [...names, name] }))
  let wasAway = false
  const off = api.onState(({ engine }) => {
    if (engine.state !== 'ready') wasAway = true
    else if (wasAway) {
      off()
      forgetWaitingToken(name)
    }
  })
}

interface StoreOptions {
  /** Whoever asked still shows. */
  alive?(): boolean
  onRestarting?(isRestarting: boolean): void
}

/** When the token counts, or null if it isn't kept. */
export async function storeConnectorToken(
  api: RestartApi & Pick<HostApi, 'connectorToken'>,
  name: string,
  token: string,
  onChanged: (name: string) => void,
  { alive = () => true, onRestarting = () => {} }: StoreOptions = {},
): Promise<'now' | 'later' | null> {
  const answer = await api.connectorToken({ command: 'set', server: name, token }).catch(() => null)
  if (answer?.ok && answer.applied === 'later') noteWaitingToken(api, name)
  if (!answer?.ok) return null
  if (answer.applied === 'later') return 'later'
  if (answer.applied === 'now') {
    onRestarting(true)
    void awaitConnectorRestart(api, name, onChanged, alive).then(() => alive() && onRestarting(false))
  }
  return 'now'
}
