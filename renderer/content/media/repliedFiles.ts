/*
 * Filters a turn's media down to what its finished reply does not show yet. Media paths written in
 * the reply's Markdown are made relative to the folder and resolved to the turn's newest media.
 * Without files, or while the turn or its reply is still running, the list comes back as it was.
 */
import { relativeToWorkspace } from '#renderer/content/markdown/dialect/mediaPaths.ts'
import { markdownMediaPaths } from '#renderer/content/markdown/nodes.ts'
import { renderMarkdown } from '#renderer/content/markdown/render.ts'
import type { ThreadState } from '#renderer/foundation/thread/types.ts'
import { type MediaRef, resolveTurnMedia } from './refs.ts'

const isFile = ({ id }: MediaRef) => id?.startsWith('file_') === true

/** Leaves out the files that the turn's last reply shows already, in that very version. */
export function hideRepliedFiles(
  refs: readonly MediaRef[],
  state: ThreadState,
  turn: string,
  folder: string | null,
): readonly MediaRef[] {
  if (!refs.some(isFile) || state.activeTurnId === turn) return refs
  const reply = state.entries.all.findLast((entry) => entry.kind === 'reply' && entry.turnId === turn)
  if (reply?.kind !== 'reply' || reply.streaming) return refs
  const shown = new Set<string | undefined>()
  for (const written of markdownMediaPaths(renderMarkdown(reply.text))) {
    const path = relativeToWorkspace(written, folder)
    if (!path || !refs.some((ref) => ref.path === path)) continue
    const newest = resolveTurnMedia(state, turn, path)
    // Id and revision together form the key, so a ref to another revision of the same file stays
    // listed.
    if (newest?.id) shown.add(`${newest.id} ${newest.revision}`)
  }
  return refs.filter(({ id, revision }) => !shown.has(`${id} ${revision}`))
}
