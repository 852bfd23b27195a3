/** Beginning a conversation in a worktree, which is made first where there is none. */
import type { AttachSource } from '#core/records/worktrees.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { isWorkspaceTrusted } from '#renderer/foundation/workspace/engineCall.ts'
import type { WorkspaceNeeds } from '#renderer/sidebar/workspace/needs.ts'
import { offerSetup, setTrust } from '#renderer/sidebar/workspace/setup.ts'
import type { WorkspaceStep } from '#renderer/sidebar/workspace/steps.ts'
import { OPEN_REFUSAL_KEYS } from './choices.ts'

/** A text says what went wrong, null that all is done. */
export type Opened = WorkspaceStep | string | null

const notBegun = (path: string) => translate('workspace.thread_failed', { path })

export const openFolder = async ({ app }: WorkspaceNeeds, path: string): Promise<Opened> =>
  (await app().createIn(path)) ? null : notBegun(path)

interface Place {
  /** Where the worktree belongs. */
  repository: string | null
  /** What a stranger proposes is never trusted unasked: it brings its own scripts along. */
  isProposal: boolean
}

export async function attachAndOpen(
  needs: WorkspaceNeeds,
  source: AttachSource,
  { repository, isProposal }: Place,
): Promise<Opened> {
  // Asked first: large repositories take their time, and the window may be elsewhere by then.
  const isTrusted = await isWorkspaceTrusted(needs.api)
  const told = await needs.api.worktrees!.attach(source, null)
  if (told.kind === 'refused') {
    const branch = source.kind === 'pull' ? source.branch : source.name
    return translate(OPEN_REFUSAL_KEYS[told.code], { path: told.message, branch })
  }
  const { path } = told
  // The person's own branches are trusted like the folder that they come from.
  if (told.kind === 'attached') {
    // Said also when it isn't: there may have been another folder of that name.
    await setTrust(needs, path, isTrusted && told.own && !isProposal)
  }
  const threadId = await needs.app().createIn(path)
  if (!threadId) return notBegun(path)
  // What is there already has been set up, or somebody has decided against it.
  if (told.kind === 'checked_out') return null
  return offerSetup(needs, [{ threadId, path, repository: repository ?? path, branch: told.branch }])
}
