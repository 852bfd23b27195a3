import { useEffect, useState } from 'react'

/** How many things are remembered as having made their entrance. */
const limit = 256

/** Adds a key that isn't there yet, and answers whether it was new. The oldest gives way. */
export function rememberOnce(memory: Set<string>, key: string, most = limit): boolean {
  if (memory.has(key)) return false
  if (memory.size >= most) memory.delete(memory.values().next().value!)
  memory.add(key)
  return true
}

/** Whether something happens now, and not before: a row that was scrolled away and is drawn anew has had its entrance. */
export function useOnce(memory: Set<string>, key: string, happens: boolean): boolean {
  const [isFirstTime] = useState(() => !memory.has(key))
  useEffect(() => {
    if (happens) rememberOnce(memory, key)
  }, [memory, key, happens])
  return happens && isFirstTime
}
