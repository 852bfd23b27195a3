import type { GitStatus } from '#core/engine/git.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'

type Head = Pick<GitStatus, 'branch' | 'detached' | 'merging' | 'rebasing'>

/** The branch that one works on, and what is to be known of it: nobody must take what git has only begun for finished. */
export function describeHead({ branch, detached, merging, rebasing }: Head) {
  const name = rebasing || branch || null
  if (typeof rebasing === 'string') return { name, state: translate('review.git.rebasing') }
  if (merging) return { name, state: translate('review.git.merging') }
  return { name, state: detached ? translate('review.git.detached') : null }
}

/** What one says a commit is made on: without a branch, the commit that is checked out. */
export const placeName = (status: Head & Pick<GitStatus, 'head'>): string =>
  describeHead(status).name ?? status.head ?? ''

export function headText(head: Head): string | null {
  const { name, state } = describeHead(head)
  return name && state ? translate('common.pair', { a: name, b: state }) : (name ?? state)
}
