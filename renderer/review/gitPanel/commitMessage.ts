import type { GitCommit, GitStatus } from '#core/engine/git.ts'
import { type KeptText, useKeptText } from '#renderer/foundation/state/useKeptText.ts'
import type { OperationKey } from '#renderer/foundation/thread/types.ts'

export interface CommitMessage extends Omit<KeptText, 'key' | 'send'> {
  /** Git gets these words: from now on they are for a commit on top of this one. */
  begin(): void
  /** Git got these very words, and something was committed since. */
  mayBeUsed: boolean
}

/** Names the commit that is to be followed. */
const keyOn = ({ head_oid }: Pick<GitStatus, 'head_oid'>): OperationKey =>
  `vl-${(head_oid ?? '').slice(0, 32).padEnd(32, '0')}`

/** The one of a checkout, wherever it is written. */
export function useCommitMessage(status: Pick<GitStatus, 'workspace' | 'head_oid'>): CommitMessage {
  const { key, send, ...text } = useKeptText(`commit ${status.workspace ?? ''}`)
  const now = keyOn(status)
  return { ...text, begin: () => send(now), mayBeUsed: key !== null && key !== now }
}

const inOneLine = (text: string) => text.trim().replace(/\s+/g, ' ')

/** As far as git's list of commits shows it. */
export const isMessageOf = ({ subject }: GitCommit, message: string): boolean =>
  inOneLine(message.trim().split(/\n\s*\n/, 1)[0]!) === inOneLine(subject)
