import { useEffect, useState } from 'react'

/** What has ended stays for so long, so that the end is seen. */
export const LINGER_MS = 4000

/** Whether `ending` has been the same for that long. Null: nothing has ended. */
export function useHasLingered(ending: string | number | null): boolean {
  const [lingered, setLingered] = useState<typeof ending>(null)
  useEffect(() => {
    if (ending === null) return
    const timer = setTimeout(() => setLingered(ending), LINGER_MS)
    return () => {
      clearTimeout(timer)
      setLingered(null)
    }
  }, [ending])
  return ending !== null && lingered === ending
}
