/** What stands in the windows of some programs, from those that tell it. */
import { type Element, readElements, wordReader } from '#core/x11/words.ts'
import { type Environment, runToEnd } from '#main/run/run.ts'
import { personEnvironment } from '#main/run/tool.ts'

const patience = 20_000

/** Places are those of the pictures. Null where no program can say so. */
export async function wordsOf(environment: Environment, pids: readonly number[], scale: number) {
  if (!pids.length) return []
  // The system's own: what a person has installed beside it lacks the words.
  const { output } = await runToEnd('/usr/bin/python3', ['-c', wordReader, '0', ...pids.map(String)], {
    environment: personEnvironment(environment),
    limitMs: patience,
  })
  const elements = readElements(output.slice(2))
  return (
    elements?.map(
      (one): Element => ({
        ...one,
        ...{ x: one.x * scale, y: one.y * scale, width: one.width * scale, height: one.height * scale },
      }),
    ) ?? null
  )
}
