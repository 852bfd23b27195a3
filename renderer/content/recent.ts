export interface Recent<Value> {
  /** What is found becomes the most recently used. */
  get(key: string): Value | undefined
  set(key: string, value: Value): void
}

/**
 * Remembers what was made from a text, and forgets what was used longest ago. The text is the key, so the length of all
 * keys bounds the memory where a few entries are huge.
 */
export function createRecent<Value>(mostEntries: number, mostCharacters = 4_000_000): Recent<Value> {
  const entries = new Map<string, Value>()
  let characters = 0

  function forget(key: string) {
    if (entries.delete(key)) characters -= key.length
  }

  function set(key: string, value: Value) {
    forget(key)
    entries.set(key, value)
    characters += key.length
    for (const oldest of entries.keys()) {
      if (oldest === key || (entries.size <= mostEntries && characters <= mostCharacters)) break
      forget(oldest)
    }
  }

  function get(key: string) {
    const value = entries.get(key)
    if (value !== undefined) set(key, value)
    return value
  }

  return { get, set }
}
