/** What a row tells of a piece of work beside its name. */
import type { ReactNode } from 'react'
import type { WorkBoardItem } from '#renderer/foundation/fleet/work.ts'
import type { WorkerRow } from '#renderer/foundation/state/workers/rows.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { CloudIcon } from '#renderer/kit/icons/icons.ts'
import { checksWord } from '#renderer/places/pulls/words.ts'
import styles from './work.module.css'

export interface Fact {
  name: string
  /** Null where there is nothing to say: then `absence` says why, to who asks. */
  value: string | null
  absence?: string
  more?: string | null
  isCloud?: boolean
  /** So it is mostly. */
  isUsual?: boolean
}

/**
 * Called afresh at each use, so the word is in the language of that moment and not of the moment
 * the module loaded.
 */
const unknown = () => translate('command.unknown')
/**
 * Empty strings drop out along with null, false and undefined, and nothing left gives null rather
 * than ''. So `join('main', false)` is 'main', and `join(null, false)` is null, for which the cell
 * draws no small text.
 */
const join = (...words: (string | null | false | undefined)[]) => words.filter(Boolean).join(' · ') || null

function repositoryOf({ repository, branch, dirty, shared, located }: WorkerRow) {
  // Spreading `false` adds no field. A row that is located and not shared therefore gets no
  // `absence`, and its cell says nothing at all, not even to a screen reader.
  if (repository === null) return { value: null, ...((shared || !located) && { absence: unknown() }) }
  return { value: repository, more: join(branch, dirty && translate('overview.changes')) }
}

/**
 * The two kinds without a pull request are settled first, as only what remains carries
 * `pull.pull`. One that is known to be missing and one nobody could look up get different words.
 */
function pullOf({ pull }: WorkerRow) {
  if (pull.kind === 'none') return { value: null, absence: translate('work.no_pull') }
  if (pull.kind === 'unknown') return { value: null, absence: unknown() }
  const { number, draft } = pull.pull
  return {
    value: translate('pulls.number', { number: String(number) }),
    more: join(checksWord(pull.pull.checks), draft && translate('pulls.draft')),
  }
}

function portsOf({ ports }: WorkerRow) {
  if (ports.kind === 'unknown') return { value: null, absence: unknown() }
  // An empty list here is a real answer, that nothing listens, and so reads differently from the
  // unknown above. Ports 3000 and 5173 give '3000, 5173'.
  return ports.ports.length > 0
    ? { value: ports.ports.join(', ') }
    : { value: null, absence: translate('work.no_ports') }
}

/**
 * Gives the same four facts in the same order for whatever item comes, so cells line up from row
 * to row. Items other than sessions have no worker row: their pull request and ports are null
 * without an `absence`, and so stay silent.
 */
export function factsOf(item: WorkBoardItem): Fact[] {
  const row = item.kind === 'session' ? item.workRow : null
  const place = item.environment
  const isCloud = row !== null && row.computerId !== null
  return [
    { name: translate('projects.composer.repository'), ...(row ? repositoryOf(row) : { value: item.repository }) },
    { name: translate('workspace.open.pull_label'), ...(row ? pullOf(row) : { value: null }) },
    { name: translate('work.ports'), ...(row ? portsOf(row) : { value: null }) },
    {
      ...{ name: translate('overview.environment'), value: place, isCloud },
      ...(row && place === null && { absence: unknown() }),
      isUsual: place === translate('settings.row.this_computer'),
    },
  ]
}

/** What there isn't, or what nobody knows, takes no ink. */
export const FactCell = ({ name, value, absence, more, isCloud, isUsual }: Fact): ReactNode => (
  <span className={styles.fact} title={value === null ? absence : undefined} data-usual={isUsual ? '' : undefined}>
    {(value !== null || absence) && <span className="unseen">{`${name}: ${value === null ? absence : ''}`}</span>}
    {value !== null && (
      <span className="cut">
        {isCloud && <CloudIcon size={12} />}
        {value}
      </span>
    )}
    {more && <small className="cut">{more}</small>}
  </span>
)
