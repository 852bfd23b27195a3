/*
 * Picks the form of a link in a message. What parseGitHubRef recognises becomes a chip inside a
 * LinkMenu, and other web addresses become a LinkMenu around their own words. The rest is tried as
 * a file of the folder, with that same LinkMenu as the fallback.
 */
import type { ReactNode } from 'react'
import { type GitHubRef, parseGitHubRef } from '#renderer/foundation/page/gitHubRef.ts'
import { joinClasses } from '#renderer/foundation/page/joinClasses.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { useLocale } from '#renderer/foundation/texts/useLocale.tsx'
import { IssueChip, PullRequestChip } from '#renderer/kit/styled/references/ReferenceChips.tsx'
import { WorkspaceFileLink } from './FileLinks.tsx'
import { LinkMenu } from './LinkMenu.tsx'
import styles from './links.module.css'

export interface MessageLinkProps {
  href: string
  /** Its words as plain text, where they are more than the address. */
  title?: string
  className?: string
  children?: ReactNode
}

/** A link that somebody else wrote: to a file of the folder, to an issue or pull request, or anywhere. */
export function MessageLink({ href, title, className, children }: MessageLinkProps): ReactNode {
  const reference = parseGitHubRef(href)
  if (reference) {
    return (
      <LinkMenu href={reference.url} className={joinClasses(styles.reference, className)}>
        <Reference {...reference} words={title?.trim()} />
      </LinkMenu>
    )
  }
  const link = (
    <LinkMenu href={href} className={className}>
      {children}
    </LinkMenu>
  )
  // `mailto:` goes past this line: the file parser refuses its scheme, and the fallback shows it.
  if (/^https?:/i.test(href)) return link
  return <WorkspaceFileLink href={href} label={children} fallback={link} className={className} />
}

function Reference({ kind, repo, number, words }: GitHubRef & { words: string | undefined }) {
  useLocale()
  const ref = `${repo} #${number}`
  // Words that only repeat the reference are dropped. For number 8 of o/r these are `o/r #8`,
  // `o/r#8` and `#8`, while `Slow start` stays as a title.
  const title = words && ![ref, `${repo}#${number}`, `#${number}`].includes(words) ? words : undefined
  const stateWord = translate('github.state_unknown')
  const name = translate(kind === 'pull' ? 'github.pr_label' : 'github.issue_label', { ref })
  const Chip = kind === 'pull' ? PullRequestChip : IssueChip
  // Gives `Issue o/r #7, Slow start, State unknown`. The filter avoids an empty place when there
  // is no title.
  const label = [name, title, stateWord].filter(Boolean).join(', ')
  return <Chip repo={repo} number={number} state="unknown" stateWord={stateWord} title={title} label={label} />
}
