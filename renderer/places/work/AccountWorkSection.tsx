/** What the account keeps, below what this computer has. */
import { type ReactNode, useId } from 'react'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { Button } from '#renderer/kit/button/Buttons.tsx'
import type { TextKey } from '#renderer/locales/en/index.ts'
import type { AccountPull, AccountWorkRow } from './account.ts'
import { type Fact, FactCell } from './facts.tsx'
import { GroupMark } from './marks.tsx'
import type { AccountWork } from './useAccountWork.ts'
import styles from './work.module.css'

interface SectionProps {
  /**
   * Rows can be drawn in every kind: `rows` is passed apart from `work`, and the list below tests
   * only its length. `work.rows` is read just to find partial rows and to tell an empty account
   * from a filter that matches nothing.
   */
  work: AccountWork
  /** Those to show. */
  rows: readonly AccountWorkRow[]
  /** So many are listed above. */
  above: number
  /**
   * Gives undefined for a computer it has no name for. `placeFact` then falls back to the general
   * word for a cloud computer.
   */
  computerName(id: string): string | undefined
  onMore(): void
  /**
   * Repeats the load after it was unavailable or came back with partial rows. A failed further
   * page goes through `onMore` instead.
   */
  onRetry(): void
  onOpen(row: AccountWorkRow): void
}

export function AccountWorkSection(props: SectionProps): ReactNode {
  const { work, rows, above, computerName, onMore, onRetry, onOpen } = props
  const heading = useId()
  const isReady = work.kind === 'ready'
  // Empty means that nothing was kept at all, so a further page rules it out. With `work.rows` at
  // 0 and no `next` the text is the empty one; with 5 in `work.rows` but 0 in `rows`, or with 0
  // and a `next`, it is the one for no matches.
  const isEmpty = isReady && work.rows.length === 0 && !work.next
  return (
    <section className={styles.account} aria-labelledby={heading}>
      <h2 id={heading}>{translate('work.account.title')}</h2>
      <p>
        {translate('work.account.sub')}
        {isReady && above > 0 && ` ${translate('work.account.also_above', { n: above })}`}
      </p>
      {work.kind === 'loading' && <p role="status">{translate('work.account.loading')}</p>}
      {work.kind === 'unavailable' && <Trouble text={`work.account.${work.problem}`} onRetry={onRetry} />}
      {isReady && work.rows.some(({ isPartial }) => isPartial) && (
        <Trouble text="work.account.unknown_facts" onRetry={onRetry} />
      )}
      {rows.length > 0 && (
        <ol>
          {rows.map((row) => (
            <AccountRow key={row.id} {...{ row, computerName, onOpen }} />
          ))}
        </ol>
      )}
      {isReady && rows.length === 0 && (
        <p role="status">{translate(isEmpty ? 'work.account.empty' : 'sessions.no_matches')}</p>
      )}
      {isReady && work.more === 'failed' && <p role="alert">{translate('work.account.failed')}</p>}
      {isReady && work.next && (
        <Button variant="ghost" className={styles.further} loading={work.more === 'loading'} onClick={onMore}>
          {translate(work.more === 'failed' ? 'action.try_again' : 'work.account.more')}
        </Button>
      )}
    </section>
  )
}

/**
 * A polite status with its own retry button, used both when nothing could be loaded and when some
 * rows are partial. In the second case the rows stay listed below it.
 */
const Trouble = ({ text, onRetry }: { text: TextKey; onRetry(): void }) => (
  <p role="status">
    {translate(text)}
    <Button variant="ghost" data-size="compact" onClick={onRetry}>
      {translate('action.try_again')}
    </Button>
  </p>
)

/**
 * Has to hold the same keys as `groups`, since `AccountRow` looks up the row's state in both: here
 * for the word, there for the mark.
 */
const stateWords = {
  needs_you: 'state.needs_you',
  running: 'state.running',
  ready: 'state.ready',
  unknown: 'command.unknown',
} as const
/**
 * An unknown state borrows the idle mark, while its word still says unknown.
 */
const groups = { needs_you: 'needs_you', running: 'working', ready: 'ready', unknown: 'idle' } as const

/**
 * Puts the best known thing in `value` and the rest in `more`. A dismissed pull with number 12
 * gives the numbered text as value and the dismissed word as `more`; with number null the word
 * itself moves up to `value`, so the cell isn't left blank.
 */
function pullFact(pull: AccountPull): Pick<Fact, 'value' | 'absence' | 'more'> {
  if (pull.kind === 'none') return { value: null, absence: translate('work.no_pull') }
  if (pull.kind === 'unknown') return { value: null, absence: translate('command.unknown') }
  const word = translate(pull.kind === 'dismissed' ? 'work.account.dismissed' : 'pulls.checks_unknown')
  return pull.number === null
    ? { value: word }
    : { value: translate('pulls.number', { number: String(pull.number) }), more: word }
}

/**
 * Whatever is neither 'none' nor 'unknown' is treated as a cloud place. 'none' carries no
 * `absence`, unlike 'unknown', so the cell can tell "has no place" from "place not known".
 */
function placeFact({ environment, computerId }: AccountWorkRow, computerName: SectionProps['computerName']) {
  if (environment === 'none') return { value: null }
  if (environment === 'unknown') return { value: null, absence: translate('command.unknown') }
  return {
    value: (computerId && computerName(computerId)) || translate('environments.kind.cloud_computer'),
    isCloud: true,
  }
}

function AccountRow({
  row,
  computerName,
  onOpen,
}: Pick<SectionProps, 'computerName' | 'onOpen'> & { row: AccountWorkRow }) {
  const { title, state, repository, pull } = row
  const word = translate(stateWords[state])
  const unknown = translate('command.unknown')
  // The order repeats the last four headings in `WorkBoard`, so a change there has to be made here
  // too. Names double as React keys and must differ from one another. Ports are given as unknown
  // for each row, because nothing is read from the row for them.
  const facts: Fact[] = [
    { name: translate('projects.composer.repository'), value: repository, absence: unknown },
    { name: translate('workspace.open.pull_label'), ...pullFact(pull) },
    { name: translate('work.ports'), value: null, absence: unknown },
    { name: translate('overview.environment'), ...placeFact(row, computerName) },
  ]
  // An aria-label replaces the button's visible text for screen readers, so the state has to be
  // spoken through it: first the title, then this pair of section label and state word.
  const about = translate('common.pair', { a: translate('work.account.label'), b: word })
  return (
    <li className={styles.item}>
      <button
        type="button"
        className={styles.open}
        data-work-account-row=""
        aria-label={translate('common.pair', { a: title, b: about })}
        onClick={() => onOpen(row)}
      >
        <GroupMark group={groups[state]} />
        <span className="cut" dir="auto">
          {title}
        </span>
        <small className={styles.second}>{word}</small>
      </button>
      {facts.map((fact) => (
        <FactCell key={fact.name} {...fact} />
      ))}
    </li>
  )
}
