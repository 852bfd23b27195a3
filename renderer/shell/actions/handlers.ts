/** How a component takes a command over while it is on the screen: the list renames its own rows, the dial opens itself. */
import { useEffect, useEffectEvent } from 'react'
import type { Off } from '#core/signal.ts'
import type { ActionId } from './order.ts'

export interface ActionPayload {
  /** The conversation that is meant. */
  id?: string
  /** It was chosen from a menu or by name, not by its key. */
  synthetic?: boolean
}

export type ActionHandler = (payload?: ActionPayload) => void

const handlers = new Map<string, Set<ActionHandler>>()

export function registerActionHandler(id: ActionId, handler: ActionHandler): Off {
  handlers.set(id, (handlers.get(id) ?? new Set<ActionHandler>()).add(handler))
  return () => {
    const known = handlers.get(id)
    known?.delete(handler)
    if (known?.size === 0) handlers.delete(id)
  }
}

/** For as long as the component is there; the handler may be another one each time it is drawn. */
export function useActionHandler(id: ActionId, handler: ActionHandler): void {
  const handle = useEffectEvent(handler)
  useEffect(() => registerActionHandler(id, (payload) => handle(payload)), [id])
}

export const hasActionHandler = (id: string): boolean => handlers.has(id)

/** False when nobody is there to do it. */
export function runActionHandlers(id: string, payload?: ActionPayload): boolean {
  const known = [...(handlers.get(id) ?? [])]
  for (const handler of known) handler(payload)
  return known.length > 0
}
