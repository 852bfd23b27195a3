/*
 * Draws one pull request as a list item: a large button that selects and opens it, the facts
 * beside it, and a foldable panel of details. Whether the row is selected, unfolded or being
 * opened is read from the page's store; clicks go to the page object, which changes that store,
 * and the row follows. Selection and unfolding are read as booleans, so a change redraws just the
 * rows concerned, while the key of the row being opened reaches all of them, because one opening
 * blocks the others.
 */
import { memo, type ReactNode, useEffect, useId, useRef, useState } from 'react'
import { useStore } from 'zustand'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { useLocale } from '#renderer/foundation/texts/useLocale.tsx'
import { Button, IconButton } from '#renderer/kit/button/Buttons.tsx'
import { ChevronDownIcon, ChevronUpIcon, PullRequestIcon } from '#renderer/kit/icons/icons.ts'
import { Chip } from '#renderer/kit/styled/chip/Chip.tsx'
import { classes } from '#renderer/kit/styled/classes.ts'
import { StateGlyph } from '#renderer/kit/styled/status/StateGlyph.tsx'
import { canOpenHere, isWebAddress } from '#renderer/review/pulls/open.ts'
import { PullRequestDetails } from './PullRequestDetails.tsx'
import { canBegin, type PullsPage } from './pageState.ts'
import styles from './pulls.module.css'
import type { PullRow } from './shown.ts'
import { checksMark, checksWord, reviewWord } from './words.ts'

interface RowProps {
  page: PullsPage
  row: PullRow
  /** When it was last changed. */
  age: string | null
}

/** Who, from where to where, when, and whose turn it is. */
function secondLine({ pull: { author, head, base, requested } }: PullRow, age: string | null): string {
  // A missing branch drops out together with its arrow: head "fix" and base "main" give "fix →
  // main", a missing head gives "main".
  const branches = [head, base].filter(Boolean).join(' → ')
  const who = author && branches ? translate('common.pair', { a: author, b: branches }) : author || branches
  return [who, age, requested.map((login) => `@${login}`).join(', ')].filter(Boolean).join(' · ')
}

/**
 * The age comes in as finished text and not as a clock reading, so a tick that leaves the wording
 * the same doesn't get past memo.
 */
export const PullRequestRow = memo(function PullRequestRow({ page, row, age }: RowProps): ReactNode {
  useLocale()
  const { key, repository, pull } = row
  const { number, title, url } = pull
  const isSelected = useStore(page.store, ({ selected }) => selected === key)
  const isExpanded = useStore(page.store, ({ expanded }) => expanded.has(key))
  // The whole key is needed for two answers: whether anything is being opened, which disables the
  // row, and whether it is this row, which shows the spinner.
  const opening = useStore(page.store, ({ opening }) => opening)
  // Hundreds of rows are quicker there without the buttons that nobody sees yet.
  const [isNear, setNear] = useState(false)
  const item = useRef<HTMLLIElement>(null)
  const more = useId()
  // Runs after the row is in the document, so the element exists. With "nearest" a row that is
  // already in full view doesn't move the list.
  useEffect(() => {
    if (isSelected) item.current?.scrollIntoView({ block: 'nearest' })
  }, [isSelected])

  const opensHere = canOpenHere(repository, pull)
  // Openable here, the row is blocked while another or itself is being opened, or when its head is
  // null, because canBegin would refuse it. Otherwise a local repository stays clickable even
  // without an address, since page.open then unfolds the details; a remote one needs a web
  // address.
  const isDisabled = opensHere ? opening !== null || !canBegin(row) : !repository.local && !isWebAddress(url)
  const mark = checksMark[pull.checks.state]
  const review = reviewWord(pull)
  return (
    <li
      ref={item}
      className={styles.pull}
      data-pull={number}
      data-pull-selected={isSelected}
      aria-current={isSelected || undefined}
      onPointerEnter={() => setNear(true)}
      onFocus={() => setNear(true)}
    >
      <button
        type="button"
        className={styles.main}
        aria-label={translate('pulls.open_label', { number, title })}
        aria-describedby={more}
        aria-disabled={isDisabled || undefined}
        aria-busy={opening === key || undefined}
        data-checks={pull.checks.state}
        data-ring="inside"
        onClick={() => {
          // aria-disabled leaves the button focusable and its click handler alive, so this check
          // is what holds the click back.
          if (isDisabled) return
          page.select(key)
          page.open(row)
        }}
      >
        {opening === key ? (
          <span aria-hidden className={classes.spinner} />
        ) : mark ? (
          <StateGlyph state={mark} size={14} />
        ) : (
          <PullRequestIcon />
        )}
        <span className="cut" dir="auto">
          {title}
        </span>
        <span className={styles.number}>{translate('pulls.number', { number })}</span>
        <small className="cut">{secondLine(row, age)}</small>
      </button>
      <span id={more} className={styles.facts}>
        {pull.draft && <Chip tone="muted">{translate('pulls.draft')}</Chip>}
        {pull.crossRepository && <Chip tone="muted">{translate('pulls.fork_badge')}</Chip>}
        {review && <span>{review}</span>}
        <span>{checksWord(pull.checks)}</span>
      </span>
      <span className={styles.ways}>
        {(isNear || isSelected) && <Ways page={page} row={row} />}
        <IconButton
          label={translate('question.details')}
          icon={isExpanded ? <ChevronUpIcon size={14} /> : <ChevronDownIcon size={14} />}
          data-size="compact"
          aria-expanded={isExpanded}
          onClick={() => page.toggleDetails(key)}
        />
      </span>
      {isExpanded && (
        <PullRequestDetails page={page} row={row}>
          <Ways page={page} row={row} />
        </PullRequestDetails>
      )}
    </li>
  )
})

/**
 * Offers the two tasks where work can begin here, else the two uses of the web address, else
 * nothing. An unfolded row can show it twice: in the row itself and within the details.
 */
function Ways({ page, row }: Omit<RowProps, 'age'>) {
  const isBusy = useStore(page.store, ({ opening }) => opening !== null)
  const compact = { variant: 'ghost', 'data-size': 'compact' } as const
  if (canBegin(row)) {
    // The pressed button becomes disabled at once, as page.begin sets `opening` before it waits;
    // staying focusable keeps the keyboard's place. page.begin checks `opening` again itself.
    const begin = { ...compact, disabled: isBusy, focusableWhenDisabled: true }
    return (
      <>
        <Button {...begin} onClick={() => void page.begin(row, 'review')}>
          {translate('pulls.review_in_thread')}
        </Button>
        <Button {...begin} onClick={() => void page.begin(row, 'fix')}>
          {translate('pulls.fix_in_worktree')}
        </Button>
      </>
    )
  }
  const { url } = row.pull
  if (!isWebAddress(url)) return null
  return (
    <>
      <Button {...compact} onClick={() => page.openAddress(url)}>
        {translate('pulls.open_on_github')}
      </Button>
      <Button {...compact} onClick={() => page.copyLink(row.pull)}>
        {translate('pulls.copy_link')}
      </Button>
    </>
  )
}
