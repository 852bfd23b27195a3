/** The browser's storage, in which nothing throws: what it refuses holds until the page closes. */
export interface Shelf {
  get(key: string): string | null
  /** Null removes. */
  set(key: string, text: string | null): void
  /** What there is whose names begin so. */
  keys(prefix: string): string[]
  /** The last value was not taken. */
  isRefused(key: string): boolean
  /** Another window has written this, or everything: that is newer than what was refused here. */
  overtaken(key: string | null): void
}

function createShelf(open: () => Storage): Shelf {
  const refused = new Map<string, string | null>()
  return {
    get(key) {
      const own = refused.get(key)
      if (own !== undefined) return own
      try {
        return open().getItem(key)
      } catch {
        return null
      }
    },
    set(key, text) {
      try {
        if (text === null) open().removeItem(key)
        else open().setItem(key, text)
        refused.delete(key)
      } catch {
        refused.set(key, text)
      }
    },
    keys(prefix) {
      let kept: string[] = []
      try {
        kept = Object.keys(open())
      } catch {}
      const all = new Set([...kept, ...refused.keys()].filter((key) => key.startsWith(prefix)))
      return [...all].filter((key) => refused.get(key) !== null)
    },
    isRefused: (key) => refused.has(key),
    overtaken(key) {
      if (key === null) refused.clear()
      else refused.delete(key)
    },
  }
}

/** Of all windows, and of this one through its reloads. Reaching for either may throw already. */
export const allWindows = createShelf(() => window.localStorage)
export const thisWindow = createShelf(() => window.sessionStorage)
