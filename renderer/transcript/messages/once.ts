/** How many things are remembered as having made their entrance. */
const limit = 256

/** Adds a key that isn't there yet, and answers whether it was new. The oldest gives way. */
export function rememberOnce(memory: Set<string>, key: string, most = limit): boolean {
  if (memory.has(key)) return false
  if (memory.size >= most) memory.delete(memory.values().next().value!)
  memory.add(key)
  return true
}
