/*
 * Draws a digest of work as a card of headed lists, with a button that copies the digest as
 * Markdown. The translated words are gathered once per drawing and given to both the headings and
 * the Markdown, so the two can't disagree. `CATCH_UP_LISTS` sets the order on screen; lists
 * without entries are left out, and when none is left a single sentence stands in their place.
 * Entries that belong to a session are buttons which hand themselves to the caller, the others are
 * plain text, and both are filled in by the same helper.
 */
import type { ReactNode } from 'react'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { formatNumber } from '#renderer/foundation/texts/formats.ts'
import { redactCredentials } from '#core/secrets/credentials.ts'
import { Button } from '#renderer/kit/button/Buttons.tsx'
import { CheckIcon, CopyIcon } from '#renderer/kit/icons/icons.ts'
import { useCopied } from '#renderer/shell/pieces/useCopied.ts'
import { CATCH_UP_LISTS, type CatchUpDigest, type CatchUpEntry, type CatchUpList, catchUpMarkdown } from './catchUp.ts'
import { GroupMark } from './marks.tsx'
import styles from './catchUp.module.css'

const words = {
  needsYou: 'work.digest.needs_you',
  readyToReview: 'work.digest.ready_review',
  inFlight: 'work.digest.in_flight',
  stale: 'work.digest.stale',
} as const
const groups = { needsYou: 'needs_you', readyToReview: 'ready', inFlight: 'working', stale: 'idle' } as const

/**
 * A function rather than a constant, so that the texts are looked up at each drawing and not fixed
 * when the module loads. The cast is needed because `Object.fromEntries` forgets which keys it was
 * given; `words[list]` still makes the compiler notice a list without a word.
 */
const labels = () => ({
  ...(Object.fromEntries(CATCH_UP_LISTS.map((list) => [list, translate(words[list])])) as Record<CatchUpList, string>),
  title: translate('work.catch_up'),
  empty: translate('work.digest.empty'),
})

/** All that has happened, at one moment. */
export function CatchUp({ digest, onOpen }: { digest: CatchUpDigest; onOpen(entry: CatchUpEntry): void }): ReactNode {
  const names = labels()
  // The whole digest goes into the copied text, not just the lists in `shown`.
  const { copied, copy } = useCopied(catchUpMarkdown(digest, names), 2000)
  const shown = CATCH_UP_LISTS.filter((list) => digest[list].length > 0)
  return (
    <section aria-label={names.title} className={`card ${styles.digest}`} data-catch-up="">
      <header>
        <h2>{names.title}</h2>
        <Button variant="ghost" icon={copied ? <CheckIcon size={14} /> : <CopyIcon size={14} />} onClick={copy}>
          {translate(copied ? 'action.copied' : 'work.copy_digest')}
        </Button>
      </header>
      {shown.length === 0 && <p>{names.empty}</p>}
      {shown.map((list) => (
        <section key={list}>
          <h3>
            <GroupMark heading group={groups[list]} />
            {names[list]}
            <span className={styles.count}>{formatNumber(digest[list].length)}</span>
          </h3>
          <ul>
            {digest[list].map((entry) => (
              <li key={entry.id}>
                {entry.sessionId === null ? (
                  <div>
                    <Words entry={entry} />
                  </div>
                ) : (
                  <button type="button" data-ring="inside" onClick={() => onOpen(entry)}>
                    <Words entry={entry} />
                  </button>
                )}
              </li>
            ))}
          </ul>
        </section>
      ))}
    </section>
  )
}

/**
 * Missing parts leave no stray separator: with repository "app", no branch, pull 7 and environment
 * "local", the line has three parts and two dots. The pull is compared with null, and the `false`
 * that this gives is filtered out along with the nulls.
 */
function Words({ entry: { title, repository, branch, pullNumber, environment } }: { entry: CatchUpEntry }) {
  const pull = pullNumber !== null && translate('pulls.number', { number: String(pullNumber) })
  return (
    <>
      <b className="cut" dir="auto">
        {redactCredentials(title)}
      </b>
      <small className="cut">{[repository, branch, pull, environment].filter(Boolean).join(' · ')}</small>
    </>
  )
}
