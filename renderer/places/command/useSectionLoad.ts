import { type DependencyList, useRef } from 'react'
import { useHost } from '#renderer/foundation/state/contexts.ts'
import { type FocusLoad, useFocusReload } from '#renderer/shell/pieces/usage/useFocusReload.ts'

/** Loads what a section shows, whenever that may be another. While the Engine is away, what it has told last stays. */
export function useSectionLoad<Value>(loader: () => Promise<FocusLoad<Value>>, inputs: DependencyList) {
  const folder = useHost(({ state }) => state.workspace)
  const engine = useHost(({ state }) => state.engine.state)
  const last = useRef<{ folder: string | null; load: FocusLoad<Value> } | null>(null)

  async function read(): Promise<FocusLoad<Value>> {
    if (engine !== 'ready') {
      if (last.current?.folder === folder) return last.current.load
      return { kind: engine === 'starting' || engine === 'reconnecting' ? 'loading' : 'failed' }
    }
    const load = await loader()
    last.current = { folder, load }
    return load
  }
  return useFocusReload(read, [...inputs, folder, engine])
}
