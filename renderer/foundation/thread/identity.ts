/** Views make nothing anew that did not change: who draws them compares with `===`, and draws only what is another. */
import { localeVersion } from '#renderer/foundation/texts/texts.ts'

/**
 * `make`, which remembers what it last made of each object. The very same comes back while the facts beside the object,
 * and the language, are the same. Nothing of it outlives the object.
 */
export function remembered<Subject extends object, Facts extends readonly unknown[], Made>(
  make: (subject: Subject, ...facts: Facts) => Made,
): (subject: Subject, ...facts: Facts) => Made {
  const memory = new WeakMap<Subject, { version: number; facts: Facts; made: Made }>()
  return (subject, ...facts) => {
    const known = memory.get(subject)
    const version = localeVersion()
    if (known?.version === version && sameItems(known.facts, facts)) return known.made
    const made = make(subject, ...facts)
    memory.set(subject, { version, facts, made })
    return made
  }
}

export function sameItems(before: readonly unknown[], now: readonly unknown[]): boolean {
  if (before.length !== now.length) return false
  // From the end, where a conversation changes.
  for (let at = now.length - 1; at >= 0; at--) if (before[at] !== now[at]) return false
  return true
}

/** `now`, with every field from `before` that says the same; and `before` itself if that is all of them. */
export function keepFields<Fields extends object>(before: Fields | undefined, now: Fields): Fields {
  if (!before) return now
  const kept = { ...now }
  for (const key in now) if (saysTheSame(before[key], now[key])) kept[key] = before[key]
  return sameItems(Object.values(before), Object.values(kept)) ? before : kept
}

/** Of values that consist of lists and records. */
function saysTheSame(a: unknown, b: unknown): boolean {
  if (a === b) return true
  if (typeof a !== 'object' || typeof b !== 'object' || !a || !b) return false
  if (Array.isArray(a) && Array.isArray(b))
    return a.length === b.length && a.every((one, at) => saysTheSame(one, b[at]))
  const [old, now] = [Object.entries(a), new Map(Object.entries(b))]
  return old.length === now.size && old.every(([key, value]) => now.has(key) && saysTheSame(value, now.get(key)))
}
