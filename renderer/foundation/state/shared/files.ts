/** Files as the Engine gives them to pages. */
import { z } from '#core/schema.ts'
import { count, orAbsent, orNull, record, words } from '#core/records/open.ts'
import { isMac } from './platform.ts'

/**
 * An answer without `encoding` reads as utf-8 and one without `truncated` as whole. A `revision`
 * is exactly 64 lowercase hex digits; the pattern doesn't match uppercase ones.
 */
export const WorkspaceFileContent = record(() => ({
  path: words,
  content: words,
  encoding: z.enum(['utf-8', 'base64']).default('utf-8'),
  truncated: z.boolean().default(false),
  /** Names what the whole file holds. */
  revision: orNull(z.string().regex(/^[0-9a-f]{64}$/)),
  size: orNull(count),
  preview_unavailable: orAbsent(z.boolean()),
}))
export type WorkspaceFileContent = z.infer<typeof WorkspaceFileContent>

/**
 * Gives the key of a text, not the text itself; `isMac` is settled once, when its module loads.
 */
export const saveFileKey = () => (isMac ? 'files.save_to_mac' : 'files.save_to_computer')
export const saveChangedFilesKey = () => (isMac ? 'files.save_changed_to_mac' : 'files.save_changed_to_computer')
