/** Something for each conversation, as long as it is among the last that anybody worked in. */
export function createPerThread<Value>(make: () => Value, most = 50): (thread: string) => Value {
  const kept = new Map<string, Value>()
  return (thread) => {
    const value = kept.get(thread) ?? make()
    kept.delete(thread)
    kept.set(thread, value)
    if (kept.size > most) kept.delete(kept.keys().next().value!)
    return value
  }
}
