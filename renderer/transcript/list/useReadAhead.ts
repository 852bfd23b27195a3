import { useEffect } from 'react'
import { renderMarkdown } from '#renderer/content/markdown/render.ts'
import type { TranscriptCell } from '#renderer/transcript/cells/kinds.ts'

const cellsAhead = 16

/** Parses the replies above the drawn cells while nothing else is to do, so that scrolling up finds them ready. */
export function useReadAhead(cells: readonly TranscriptCell[], firstDrawn: number) {
  // biome-ignore lint/correctness/useExhaustiveDependencies: what streams is further down
  useEffect(() => {
    const above = cells.slice(Math.max(0, firstDrawn - cellsAhead), firstDrawn)
    const texts = above.flatMap((cell) => (cell.kind === 'reply' ? cell.row.text : []))
    let waiting = requestIdleCallback(function readOne() {
      const text = texts.pop()
      if (text === undefined) return
      renderMarkdown(text)
      waiting = requestIdleCallback(readOne)
    })
    return () => cancelIdleCallback(waiting)
  }, [firstDrawn])
}
