import type { GitCommit, GitStatus } from '#core/engine/git.ts'
import { type KeptText, useKeptText } from '#renderer/foundation/state/useKeptText.ts'

/** The one of a checkout, wherever it is written. */
export const useCommitMessage = ({ workspace }: Pick<GitStatus, 'workspace'>): KeptText =>
  useKeptText(`commit ${workspace ?? ''}`)

const inOneLine = (text: string) => text.trim().replace(/\s+/g, ' ')

/** As far as git's list of commits shows it. */
export const isMessageOf = ({ subject }: GitCommit, message: string): boolean =>
  inOneLine(message.trim().split(/\n\s*\n/, 1)[0]!) === inOneLine(subject)
