/** The agent's terminals as the Engine lists them, and what has become of those that were there before. */
import type { Read } from '#core/engine/line.ts'
import type { EngineLines } from '#core/engine/table.ts'

export interface EngineTerminal {
  id: string
  name: string
  running: boolean
  /** It is gone: without a trace, or because another one of that name has taken its place. */
  lost: null | 'missing' | { replacement: EngineTerminal }
}

export interface EngineTerminalView {
  /** Another one after a restart of the Engine. */
  instance: string
  tabs: readonly EngineTerminal[]
}

export const terminalsIn = ({
  instance,
  terminals,
}: Read<EngineLines['GET /v1/threads/{id}/terminals']>): EngineTerminalView => ({
  instance,
  tabs: terminals.map(({ terminal_id: id, name, running }) => ({ id, name, running, lost: null })),
})

/** `instance`: that of the Engine which was last seen with this conversation. */
export function reconcileEngineTerminals(
  before: EngineTerminalView | null,
  instance: string | null,
  now: EngineTerminalView,
): { view: EngineTerminalView; restarted: boolean } {
  const last = before?.instance ?? instance
  if (last !== null && last !== now.instance) return { view: now, restarted: true }
  if (!before) return { view: now, restarted: false }

  const known = new Set(before.tabs.map(({ id }) => id))
  const left = new Map(now.tabs.map((tab) => [tab.id, tab]))
  const take = (tab: EngineTerminal | undefined) => {
    if (tab) left.delete(tab.id)
    return tab
  }
  const kept = before.tabs.map((tab): EngineTerminal => {
    const same = take(left.get(tab.id))
    if (same) return same
    const replacement = take([...left.values()].find(({ id, name }) => name === tab.name && !known.has(id)))
    return { ...tab, running: false, lost: replacement ? { replacement } : 'missing' }
  })
  return { view: { instance: now.instance, tabs: [...kept, ...left.values()] }, restarted: false }
}
