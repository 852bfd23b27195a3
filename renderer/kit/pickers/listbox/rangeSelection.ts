/** Choosing many rows as in a file manager: one, one more, or all from here to there. Knows only keys. */
import { sameValue } from '#renderer/kit/core/state/equality.ts'

export interface RangeConfig<Details> {
  /** What is chosen, in the order in which it was. */
  chosen(): readonly string[]
  /** Answers whether the change was made. */
  choose(keys: readonly string[], details: Details): boolean
  /** All rows, in the order of the list. */
  order(): readonly string[]
  selectable(key: string): boolean
}

/** Where a range begins, and what was chosen besides. */
interface Anchor {
  key: string
  base: readonly string[]
}

export function rangeSelection<Details>({ chosen, choose, order, selectable }: RangeConfig<Details>) {
  let anchor: Anchor | null = null

  const change = (keys: readonly string[], details: Details) => !sameValue(keys, chosen()) && choose(keys, details)

  const union = (a: readonly string[], b: readonly string[]) => [...new Set([...a, ...b])]

  return {
    toggle(key: string, details: Details) {
      if (!selectable(key)) return
      const before = chosen()
      const keys = before.includes(key) ? before.filter((each) => each !== key) : [...before, key]
      if (choose(keys, details)) anchor = { key, base: keys }
    },

    replace(key: string, details: Details) {
      if (!selectable(key)) return
      change([key], details)
      anchor = { key, base: [key] }
    },

    /** `from`: where the range begins unless one has begun already. `additive`: what was chosen before stays. */
    extend(key: string, { from, additive }: { from: string | null; additive: boolean }, details: Details) {
      const keys = order()
      if (!anchor || !keys.includes(anchor.key)) {
        anchor = { key: from !== null && keys.includes(from) ? from : key, base: chosen() }
      }
      const [start, end] = [keys.indexOf(anchor.key), keys.indexOf(key)].toSorted((a, b) => a - b)
      const range = keys.slice(start, end! + 1).filter(selectable)
      change(union(additive ? anchor.base : [], range), details)
    },

    /** Everything; or nothing of it, when everything is chosen already. */
    toggleAll(details: Details) {
      const all = order().filter(selectable)
      const [before, every] = [new Set(chosen()), new Set(all)]
      const hasAll = all.every((key) => before.has(key))
      change(hasAll ? chosen().filter((key) => !every.has(key)) : union(chosen(), all), details)
    },

    anchor: () => anchor,
    resetAnchor() {
      anchor = null
    },
  }
}
