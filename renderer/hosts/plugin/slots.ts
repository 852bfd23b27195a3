/** The components that a plugin draws with. A frame holds one place, and all that is registered for it. */
import type { ComponentType } from 'react'
import type { PluginSlot } from '#core/plugins/slots.ts'
import { createSignal, type Off } from '#core/signal.ts'

export interface SlotEntry {
  /** Of the place, such as "workpane.panel". */
  name: string
  /** Lower ones come first. */
  order?: number
}

export interface Registration {
  entry: SlotEntry
  component: ComponentType
}

/** Runs at once. What it answers ends it, once. */
export function begin(setup: () => unknown): Off {
  let end = setup()
  return () => {
    if (typeof end === 'function') end()
    end = undefined
  }
}

export function createPluginSlotRegistry(hosted: PluginSlot) {
  const changed = createSignal()
  let registrations: readonly Registration[] = []
  let version = 0

  function check(name: string) {
    if (name !== hosted) throw new Error(`the plugin slot ${name} is not hosted here`)
  }

  function change(next: readonly Registration[]) {
    registrations = next.toSorted((a, b) => (a.entry.order ?? 0) - (b.entry.order ?? 0))
    version++
    changed.tell()
  }

  return {
    register(entry: SlotEntry, component: ComponentType): Off {
      check(entry.name)
      if (typeof component !== 'function') throw new Error('a plugin slot component must be a function')
      const own = { entry: { ...entry }, component }
      change([...registrations, own])
      return () => {
        if (registrations.includes(own)) change(registrations.filter((other) => other !== own))
      }
    },
    inject(name: string, setup: () => unknown): Off {
      check(name)
      return begin(setup)
    },
    entriesOfSlot: (name: string): readonly Registration[] => (name === hosted ? registrations : []),
    subscribe: changed.on,
    getVersion: () => version,
  }
}
