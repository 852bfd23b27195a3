/** Which endings the person has seen, in whichever window: the host's board knows. */
import type { PageGlobals, VuzezApi } from '#core/bridge/hostApi.ts'
import { z } from '#core/schema.ts'
import type { Off } from '#core/signal.ts'

const Board = z.object({ ack: z.record(z.string(), z.string()) })

/** By conversation: the token of its last ending that was seen. */
export type SeenEndings = Readonly<Record<string, string>>

export function followSeenEndings(
  heard: (seen: SeenEndings) => void,
  board: Pick<VuzezApi, 'onChanged'> | undefined = (globalThis as Partial<PageGlobals>).ridavuzVuzez,
): Off {
  if (!board) return () => {}
  return board.onChanged((state) => {
    const read = Board.safeParse(state)
    if (read.success) heard(read.data.ack)
  })
}
