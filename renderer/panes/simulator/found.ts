/** Whether phones are simulated on this computer. Who has none isn't offered a pane for them. */
import { createStore } from 'zustand/vanilla'
import type { HostApi } from '#core/bridge/hostApi.ts'
import { useHost } from '#renderer/foundation/state/contexts.ts'
import { hookOf } from '#renderer/shell/stores/hook.ts'

type Simulators = HostApi['simulators']

/** The host that had some. */
const Found = createStore(() => ({ by: undefined as Simulators }))
const useFound = hookOf(Found)

/** Found once, the pane stays: it says itself when none runs any more. */
export function useHasSimulators(): boolean {
  const simulators = useHost(({ api }) => api.simulators)
  return useFound(({ by }) => by !== undefined && by === simulators)
}

/** Asked when somebody is about to choose a pane: the question starts a program. */
export async function lookForSimulators(simulators: Simulators): Promise<void> {
  if (!simulators || Found.getState().by === simulators) return
  const found = await simulators.list().catch(() => [])
  if (found.length > 0) Found.setState({ by: simulators })
}
