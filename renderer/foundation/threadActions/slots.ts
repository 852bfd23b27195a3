/** The Engine's worktrees, which whoever reviews changes knows how to ask for. */
import type { WorktreeEntry } from '#core/records/worktrees.ts'
import type { EngineHost } from '#renderer/foundation/failure/ask.ts'
import { slot } from '#renderer/foundation/slots.ts'

/** Null when they can't be listed. */
export const listWorktrees = slot(
  async (_api: EngineHost, _threadId: string | null): Promise<readonly WorktreeEntry[] | null> => null,
)

export type WorktreeRemoval = { ok: true } | { ok: false; code: string | null; message: string }

export const removeWorktree = slot(
  async (_api: EngineHost, _path: string, _threadId: string | null): Promise<WorktreeRemoval> => ({
    ok: false,
    code: null,
    message: '',
  }),
)
