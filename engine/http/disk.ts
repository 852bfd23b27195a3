import { isFull, isReadOnly } from '#engine/store/sql.ts'
import { type Answer, problem } from './route.ts'

/** What to answer where the disk takes nothing; null for any other failure. */
export function refusedByDisk(error: unknown, status: number): Answer<never> | null {
  if (isFull(error)) return problem(status, 'disk_full', 'There is no room left on the disk.')
  if (!isReadOnly(error)) return null
  return problem(status, 'disk_read_only', 'The disk with the files of Ridavuz can only be read.')
}
