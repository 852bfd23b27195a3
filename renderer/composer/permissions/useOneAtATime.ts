import { useRef, useState } from 'react'

/** For a list whose rows each begin something: which one is under way, and a way to begin that waits for no drawing. */
export function useOneAtATime() {
  const [running, setRunning] = useState<string | null>(null)
  const isRunning = useRef(false)

  async function alone(name: string, deed: () => Promise<void>): Promise<void> {
    if (isRunning.current) return
    isRunning.current = true
    setRunning(name)
    try {
      await deed()
    } finally {
      isRunning.current = false
      setRunning(null)
    }
  }

  return [running, alone] as const
}
