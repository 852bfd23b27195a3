/** Everything that can be done with a conversation as a whole, in one record for commands. Others import what they need. */
import { FileRewindPreview } from '#core/engine/copies.ts'
import { deleteThread, makeRoom, markThreadsRead, patchThread, stopThread } from './changes.ts'
import { leaveAsDraft } from './fillComposer.ts'
import { editFrom, forkThread, freshStart } from './newThreads.ts'
import { previewFileRewind, rewindFiles } from './rewind.ts'
import { cleanupLinkedWorktree, findLinkedWorktreeForThread, hasOtherActiveThreadInWorktree } from './worktrees.ts'

export const threads = {
  patchThread,
  forkThread,
  freshStart,
  makeRoom,
  deleteThread,
  stopThread,
  editFrom,
  previewFileRewind,
  rewindFiles,
  markThreadsRead,
  leaveAsDraft,
  hasOtherActiveThreadInWorktree,
  findLinkedWorktreeForThread,
  cleanupLinkedWorktree,
  FileRewindPreview,
}

export type Threads = typeof threads
