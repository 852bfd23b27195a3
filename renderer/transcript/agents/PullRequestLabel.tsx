/*
 * Draws a pull request as a chip when its address, repository and number are known, and otherwise
 * as a link made from the fallback. Only the chip uses onOpen.
 */
import type { ReactNode } from 'react'
import { LinkMenu } from '#renderer/content/links/LinkMenu.tsx'
import { translate } from '#renderer/foundation/texts/texts.ts'
import type { PullRequestView } from '#renderer/foundation/thread/types.ts'
import { PullRequestChip } from '#renderer/kit/styled/references/ReferenceChips.tsx'

interface PullRequestLabelProps {
  pr: PullRequestView | null
  fallback: { url: string; text: string }
  onOpen(): void
}

/** As much as is known of it; a plain link where that isn't enough to name it. */
export function PullRequestLabel({ pr, fallback, onOpen }: PullRequestLabelProps): ReactNode {
  // The number is compared with null, so 0 wouldn't count as missing.
  if (!pr?.url || !pr.repo || pr.number === null) {
    return (
      <LinkMenu href={fallback.url} className="cut">
        {fallback.text}
      </LinkMenu>
    )
  }
  const { url, repo, number, state, title } = pr
  const draft = title ? translate('agent.draft_pr', { title }) : translate('agent.draft_pr_plain')
  // A draft with a title gets it wrapped in the draft text, one without gets the plain draft text.
  // Any other state without a title shows none.
  const shown = state === 'draft' ? draft : title
  const label = translate('github.pr_label', { ref: `${repo} #${number}` })
  // A state of null becomes unknown and brings its own word; the other states leave the word to
  // the chip.
  return (
    <PullRequestChip
      {...{ repo, number, href: url, onOpen }}
      {...(shown && { title: shown })}
      state={state ?? 'unknown'}
      {...(state === null && { stateWord: translate('github.state_unknown') })}
      label={title ? `${label}, ${title}` : label}
    />
  )
}
