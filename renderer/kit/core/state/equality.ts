/** When two values count as the same. Everything that decides whether somebody is told asks here. */

/** The same value, or two lists of the same values: a list is often made anew on each render. */
export function sameValue(a: unknown, b: unknown): boolean {
  if (Object.is(a, b)) return true
  return Array.isArray(a) && Array.isArray(b) && a.length === b.length && a.every((item, at) => Object.is(item, b[at]))
}

export function isPlainObject(value: unknown): value is Record<string, unknown> {
  if (typeof value !== 'object' || value === null) return false
  const parent = Object.getPrototypeOf(value)
  return parent === null || parent === Object.prototype
}

export function deepEqual(a: unknown, b: unknown, comparing: [unknown, unknown][] = []): boolean {
  if (Object.is(a, b)) return true
  // What contains itself is equal unless something else in it differs.
  if (comparing.some(([x, y]) => x === a && y === b)) return true
  const deeper: [unknown, unknown][] = [...comparing, [a, b]]
  if (Array.isArray(a) && Array.isArray(b)) {
    return a.length === b.length && a.every((item, at) => deepEqual(item, b[at], deeper))
  }
  if (!isPlainObject(a) || !isPlainObject(b)) return false
  const keys = Object.keys(a)
  return (
    keys.length === Object.keys(b).length &&
    keys.every((key) => Object.hasOwn(b, key) && deepEqual(a[key], b[key], deeper))
  )
}
