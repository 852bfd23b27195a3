/** Small marks in a text or a row that name a thing on the code host and lead there. */
import type { ReactNode } from 'react'
import { joinClasses } from '#renderer/foundation/page/joinClasses.ts'
import { StatusLine, type StatusLineProps } from '#renderer/kit/styled/status/StatusLine.tsx'
import { CodeHostGlyph, type CodeHostGlyphName } from './CodeHostGlyph.tsx'
import { ExternalLink, type ExternalLinkProps } from './Links.tsx'
import styles from './references.module.css'

/**
 * Written to `data-tone` on the glyph, where the style sheet can pick it up.
 */
type Tone = 'live' | 'accent' | 'muted'
type Look = readonly [icon: CodeHostGlyphName, tone: Tone]
/**
 * Everything an ExternalLink takes but its children, because a chip builds its own content.
 */
type LinkProps = Omit<ExternalLinkProps, 'children'>

const Glyph = ({ icon, tone }: { icon: CodeHostGlyphName; tone: Tone }) => (
  <span data-tone={tone} className={styles.glyph}>
    <CodeHostGlyph name={icon} size={14} />
  </span>
)

export interface ReferenceChipProps {
  icon: CodeHostGlyphName
  tone: Tone
  refText: string
  title?: string
  stateWord?: string
  mono?: boolean
  link: LinkProps
}

/**
 * The chip that pull requests and issues share: glyph, reference, then title and state word if
 * they aren't empty. Without a safe https address, ExternalLink draws the same content as text.
 * The class name comes after the spread because it joins the chip's class with the caller's; the
 * other way round the caller's would replace it.
 */
export const ReferenceChip = ({
  icon,
  tone,
  refText,
  title,
  stateWord,
  mono = false,
  link,
}: ReferenceChipProps): ReactNode => (
  <ExternalLink {...link} className={joinClasses(styles.chip, link.className)}>
    <Glyph icon={icon} tone={tone} />
    <span className={joinClasses(styles.reference, mono && styles.mono)}>{refText}</span>
    {title ? (
      <span dir="auto" className={styles.title}>
        {title}
      </span>
    ) : null}
    {stateWord ? <span className={styles.state}>{stateWord}</span> : null}
  </ExternalLink>
)

/**
 * Glyph and tone for each state. `satisfies` checks the pairs and still keeps the exact keys, from
 * which the state type below is made. "unknown" borrows the glyph of "open" but stays muted, so it
 * doesn't pass for live.
 */
const pullRequests = {
  draft: ['git-pull-request-draft', 'muted'],
  open: ['git-pull-request', 'live'],
  merged: ['git-merge', 'accent'],
  closed: ['git-pull-request-closed', 'muted'],
  unknown: ['git-pull-request', 'muted'],
} as const satisfies Record<string, Look>

/**
 * A closed issue has the accent, like a merged pull request; one that is not planned is muted,
 * like a closed pull request.
 */
const issues = {
  open: ['issue-opened', 'live'],
  closed: ['issue-closed', 'accent'],
  'not-planned': ['skip', 'muted'],
  unknown: ['issue-opened', 'muted'],
} as const satisfies Record<string, Look>

export type PullRequestState = keyof typeof pullRequests
export type IssueState = keyof typeof issues

/**
 * The fields declared here are taken out by NumberedChip; whatever else comes in goes on to the
 * link. A field added here must be taken out there too, or it ends up among the link's props.
 */
interface NumberedProps extends LinkProps {
  number: number
  title?: string
  stateWord?: string
  /** In place of the repository and the number. */
  refText?: string
}

export interface PullRequestChipProps extends NumberedProps {
  repo?: string
  state: PullRequestState
}

/**
 * An issue must name its repository; a pull request may leave it out and is then shown by its
 * number alone.
 */
export interface IssueChipProps extends NumberedProps {
  repo: string
  state: IssueState
}

type NumberedChipProps = NumberedProps & { repo?: string; look: Look }

/**
 * "team/app" and 8 give "team/app #8", and without a repository 7 gives "#7". A given `refText`
 * replaces both, even an empty one, since `??` gives way to null and undefined alone.
 */
const NumberedChip = ({ repo, number, title, stateWord, refText, look: [icon, tone], ...link }: NumberedChipProps) => (
  <ReferenceChip
    icon={icon}
    tone={tone}
    refText={refText ?? `${repo ? `${repo} ` : ''}#${number}`}
    title={title}
    stateWord={stateWord}
    link={link}
  />
)

/**
 * `state` is exchanged for its look here and doesn't travel on to the link.
 */
export const PullRequestChip = ({ state, ...props }: PullRequestChipProps): ReactNode => (
  <NumberedChip {...props} look={pullRequests[state]} />
)

export const IssueChip = ({ state, ...props }: IssueChipProps): ReactNode => (
  <NumberedChip {...props} look={issues[state]} />
)

export interface RepositoryChipProps extends LinkProps {
  repo: string
  branch?: string
}

/**
 * Has no number and no state: the repository's name, and the branch with a glyph of its own if
 * there is one. Without an address it is plain text, like the other chips.
 */
export const RepositoryChip = ({ repo, branch, className, ...link }: RepositoryChipProps): ReactNode => (
  <ExternalLink {...link} className={joinClasses(styles.chip, className)}>
    <Glyph icon="repo" tone="muted" />
    <strong className={joinClasses(styles.reference, styles.mono)}>{repo}</strong>
    {branch ? (
      <>
        <Glyph icon="git-branch" tone="muted" />
        <span className={joinClasses(styles.title, styles.mono)}>{branch}</span>
      </>
    ) : null}
  </ExternalLink>
)

/**
 * From the words for a check to the states of a status line. All three targets have a mark, so a
 * check with `markOnly` still shows something.
 */
const checks = { passed: 'ready', running: 'running', blocked: 'blocked' } as const

export interface CheckStatusLineProps extends Pick<StatusLineProps, 'word' | 'detail' | 'markOnly' | 'className'> {
  state: keyof typeof checks
}

/** A check that runs on the code host. */
export const CheckStatusLine = ({ state, ...props }: CheckStatusLineProps): ReactNode => (
  <StatusLine {...props} state={checks[state]} />
)
