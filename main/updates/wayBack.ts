import { basename, dirname, join } from 'node:path'
import type { WayBack } from '#desktop/shell.ts'

/** So long a new version has for its first page. */
const limitMs = 60_000

/** The old program stays beside the new one until that has shown that it works. */
export const wayBackFrom = (program: string): WayBack => ({
  old: join(dirname(program), `.${basename(program)}.old`),
  limitMs,
})
