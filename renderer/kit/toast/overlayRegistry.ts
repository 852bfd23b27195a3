/**
 * What wants to be shown above the page and has no place there yet. Whoever can show it attaches as a host. The pages have
 * their toasts placed and leave it empty.
 */
import type { Cleanup } from '#renderer/kit/core/types.ts'

export interface OverlayEntry {
  id: string
  type: string
  data: unknown
}

export interface OverlayRegistry {
  mount(type: string, data: unknown): string
  unmount(id: string): void
  readonly entries: readonly OverlayEntry[]
  subscribe(listener: () => void): Cleanup
  attachHost(): Cleanup
  readonly hasHost: boolean
}

let count = 0

export function createOverlayRegistry(): OverlayRegistry {
  const listeners = new Set<() => void>()
  let entries: readonly OverlayEntry[] = []
  let hosts = 0
  const change = (next: readonly OverlayEntry[]) => {
    entries = next
    for (const listener of [...listeners]) listener()
  }
  return {
    mount(type, data) {
      const id = `${type}-${++count}`
      change([...entries, { id, type, data }])
      return id
    },
    unmount(id) {
      const rest = entries.filter((entry) => entry.id !== id)
      if (rest.length < entries.length) change(rest)
    },
    get entries() {
      return entries
    },
    subscribe(listener) {
      listeners.add(listener)
      return () => void listeners.delete(listener)
    },
    attachHost() {
      hosts++
      let attached = true
      return () => {
        if (attached) hosts--
        attached = false
      }
    },
    get hasHost() {
      return hosts > 0
    },
  }
}

const registryKey = Symbol.for('ui-sdk.overlays@1')
const shared = globalThis as { [registryKey]?: OverlayRegistry }

/** The one of the page, whoever else may have brought a copy of the kit. */
export const pageOverlays: OverlayRegistry = (shared[registryKey] ??= createOverlayRegistry())
