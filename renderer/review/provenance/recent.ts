/** A map that forgets what nobody has asked for the longest. */
export function createRecent<Value>(capacity: number) {
  const all = new Map<string, Value>()
  return {
    get(key: string): Value | undefined {
      const value = all.get(key)
      if (value !== undefined) this.set(key, value)
      return value
    },
    set(key: string, value: Value) {
      all.delete(key)
      all.set(key, value)
      for (const old of all.keys()) if (all.size > capacity) all.delete(old)
    },
  }
}
