import type { GitStatus } from '#core/engine/git.ts'

/** Where a push goes. Null where that would be a guess. */
export const pushRemote = ({ remotes }: Pick<GitStatus, 'remotes'>): string | null =>
  remotes.includes('origin') ? 'origin' : remotes.length === 1 ? remotes[0]! : null
