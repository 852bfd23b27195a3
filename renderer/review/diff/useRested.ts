import { type CSSProperties, useCallback, useEffect, useRef, useState } from 'react'
import type { DiffRow } from './rows.ts'

/** So long a pointer rests before somebody looks up who wrote the line. */
const restMs = 600
/** In px, as the style sheet has it. */
const cardWidth = 280

/** Below the pointer, and inside the window. */
const placeAt = (x: number, y: number): CSSProperties => ({
  left: Math.max(8, Math.min(x - 24, innerWidth - cardWidth - 8)),
  top: Math.min(y + 14, innerHeight - 80),
})

/** Where the pointer has come to rest. */
export function useRested(enabled: boolean) {
  const [at, setAt] = useState<{ row: DiffRow; style: CSSProperties } | null>(null)
  const timer = useRef<ReturnType<typeof setTimeout>>(undefined)
  const under = useRef<DiffRow | null>(null)
  const end = useCallback(() => {
    clearTimeout(timer.current)
    under.current = null
    setAt(null)
  }, [])
  useEffect(() => end, [end])
  return {
    row: at?.row ?? null,
    style: at?.style,
    end,
    move(row: DiffRow | null, x: number, y: number) {
      if (!enabled || (at && row === under.current)) return
      end()
      under.current = row
      if (row?.text.trim()) timer.current = setTimeout(() => setAt({ row, style: placeAt(x, y) }), restMs)
    },
  }
}
