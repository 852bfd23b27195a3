/** The person's own keys for the commands of the application. */
import { join } from 'node:path'
import type { Handlers } from '#core/channels/types.ts'
import { acceleratorFor } from '#core/keys/accelerators.ts'
import { canonicalChord, normalizeChord } from '#core/keys/chords.ts'
import { chordRefusal } from '#core/keys/reserved.ts'
import { ShortcutBindings } from '#core/records/preferences.ts'
import { z } from '#core/schema.ts'
import { liveContexts, type WindowContext, type WindowContexts } from '#main/windows/context.ts'
import { createPrefFile } from './prefFile.ts'

export interface ShortcutsNeeds {
  userData: string
  system: NodeJS.Platform
  windowContexts: WindowContexts
}

const mostOfOne = 4

/** The bindings as they are kept. Throws for the first that can't be; `again` hears of a chord that has a use already. */
export function validateShortcutBindings(
  value: ShortcutBindings,
  mac: boolean,
  again: (binding: string) => void = refuse,
): ShortcutBindings {
  const taken = new Set<string>()
  const result: ShortcutBindings = {}
  for (const [action, bindings] of Object.entries(value)) {
    if (bindings.length > mostOfOne) throw new Error(`Too many bindings for ${action}`)
    result[action] = bindings.flatMap((text) => {
      const binding = chordRefusal(text, mac) === null ? normalizeChord(text) : null
      if (binding === null) throw new Error(`Invalid or reserved shortcut binding: ${text}`)
      const chord = canonicalChord(binding, mac)!
      if (taken.has(chord)) {
        again(binding)
        return []
      }
      taken.add(chord)
      return [binding]
    })
  }
  return result
}

function refuse(binding: string) {
  throw new Error(`Duplicate shortcut binding: ${binding}`)
}

/**
 * The entries of a file that can be used. One bad key doesn't cost the person the others; an action that is left without
 * any has its usual ones.
 */
function soundEntries(entries: Record<string, unknown>, mac: boolean): ShortcutBindings {
  const sound: ShortcutBindings = {}
  for (const [action, given] of Object.entries(entries)) {
    if (!ShortcutBindings.safeParse({ [action]: [] }).success || !Array.isArray(given)) continue
    const bindings = given.filter((text) => typeof text === 'string' && chordRefusal(text, mac) === null)
    if (bindings.length > 0 || given.length === 0) sound[action] = bindings.slice(0, mostOfOne)
  }
  return sound
}

export function createShortcuts({ userData, system, windowContexts }: ShortcutsNeeds) {
  const mac = system === 'darwin'
  // Files from when Ctrl and Mod were told apart everywhere may name a chord twice. The first use keeps it.
  const kept = z
    .record(z.string(), z.unknown())
    .transform((entries) => validateShortcutBindings(soundEntries(entries, mac), mac, () => {}))
  const file = createPrefFile(join(userData, 'shortcuts.json'), kept, {})
  let changed = () => {}

  function setShortcutBindings(value: ShortcutBindings): ShortcutBindings {
    const bindings = file.write(validateShortcutBindings(value, mac))
    for (const { window } of liveContexts(windowContexts)) window.page.push('vl:shortcuts-changed', bindings)
    changed()
    return bindings
  }

  return {
    /** `hook` is called after each change: the application menu shows the keys. */
    initShortcuts(hook: () => void) {
      changed = hook
    },
    setShortcutBindings,
    /** What the menu shows beside a command: the first of the person's keys that a menu can carry, or else the usual one. */
    menuAccelerator(action: string, usual?: string): string | undefined {
      const own = file.read()[action]
      return own ? (own.map((binding) => acceleratorFor(binding)).find((found) => found !== null) ?? undefined) : usual
    },
    handlers: {
      'vl:shortcuts-get': file.read,
      'vl:shortcuts-set': (_, bindings) => setShortcutBindings(bindings),
    } satisfies Partial<Handlers<WindowContext>>,
  }
}
