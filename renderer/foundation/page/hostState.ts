import { useEffect, useState } from 'react'
import type { HostApi } from '#core/bridge/hostApi.ts'
import { HostState } from '#core/records/hostState.ts'

/** Which of two states is the newer one. `isLate`: the new one answers a question that a push has overtaken. */
function newer(held: HostState | null, state: HostState, isLate: boolean): HostState {
  const known = held?.stateRevision
  const { stateRevision: revision } = state
  const isOlder = revision === undefined ? known !== undefined || isLate : known !== undefined && known >= revision
  return held && isOlder ? held : state
}

/** The newest state of the window, null until there is one. `first` is what the page knows already when it begins. */
export function useHostState(
  api: Pick<HostApi, 'state' | 'onState'>,
  first: HostState | null = null,
): HostState | null {
  const [state, setState] = useState(first)
  useEffect(() => {
    let isPushed = false
    let isOver = false
    const take = (value: unknown, isLate: boolean) => {
      const read = HostState.safeParse(value)
      if (!isOver && read.success) setState((held) => newer(held, read.data, isLate))
    }
    const off = api.onState((value) => {
      isPushed = true
      take(value, false)
    })
    api.state().then(
      (value) => take(value, isPushed),
      // The host refuses who is about to be gone.
      () => {},
    )
    return () => {
      isOver = true
      off()
    }
  }, [api])
  return state
}
