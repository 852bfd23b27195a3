import { turnOfEntry } from '#renderer/composer/sending/stoppedMarks.ts'
import type { ThreadState } from '#renderer/foundation/thread/types.ts'
import { isRecord } from '#core/records/open.ts'

const trimmed = (value: unknown) => (typeof value === 'string' ? value.trim() : '')

/** What the turns have made, in the order of the transcript. A later version of a thing takes the place of the first. */
export function collectTurnArtifacts({ entries, turns }: ThreadState): object[] {
  const order = new Set([...entries.all.map(turnOfEntry), ...turns.keys()])
  const artifacts = new Map<unknown, object>()
  for (const turn of order) {
    for (const artifact of turns.get(turn ?? '')?.artifacts ?? []) {
      if (!isRecord(artifact)) continue
      const name = (trimmed(artifact.path) || trimmed(artifact.title)).toLowerCase()
      artifacts.set(name || Symbol(), artifact)
    }
  }
  return [...artifacts.values()]
}
