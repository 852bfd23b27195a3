/** What a row shows: its title, one status however many apply, and a second line where the person wants one. */
import type { ReactNode } from 'react'
import { MarkStatusChip } from '#renderer/content/display/MarkStatusChip.tsx'
import type { AppearancePrefs } from '#renderer/foundation/kept/appearance.ts'
import { brandKeyFor } from '#renderer/foundation/page/brands.ts'
import { joinClasses } from '#renderer/foundation/page/joinClasses.ts'
import { timeOf } from '#renderer/foundation/state/list/order.ts'
import type { SessionsView } from '#renderer/foundation/state/list/view.ts'
import type { ExecutorInfo } from '#renderer/foundation/state/summaries/executor.ts'
import { formatAge, formatRelativeTime } from '#renderer/foundation/texts/formats.ts'
import { translate, translatePlural } from '#renderer/foundation/texts/texts.ts'
import { isPlaceholderTitle } from '#renderer/foundation/thread/titles.ts'
import type { RowState } from '#renderer/foundation/thread/types.ts'
import { FolderIcon, GitBranchIcon, TerminalIcon } from '#renderer/kit/icons/icons.ts'
import { BrandMark } from '#renderer/kit/marks/BrandMark.tsx'
import { StatusLine } from '#renderer/kit/styled/status/StatusLine.tsx'
import { sessionListStyles as list, sessionRowStyles as styles } from '#renderer/sidebar/styles.ts'

/**
 * Together with the running command this is all that the view is built from. `now` is handed in
 * too, so that ages follow the list's clock and can be tested.
 */
export interface RowLooks {
  title: string
  local: boolean
  archived: boolean
  state?: RowState
  /** The heading of its section says the state already. */
  saidAbove?: boolean
  failed: boolean
  /** The person has put the failure aside. */
  acknowledged: boolean
  unreachable: boolean
  unread: number
  /** The last reply broke off. It may still be news, but nothing is ready. */
  cutShort?: boolean
  /** The person looks at it, and so has read what is there, though the Engine may hear of that later. */
  inView?: boolean
  seat: ExecutorInfo
  modelLabel: string | null
  place: string | null
  branch: string | null
  prNumber: number | null
  updatedAt: string | null
  /**
   * Whether the row itself may show its time. The description tells the time either way.
   */
  dated: boolean
  now: number
  display: SessionsView['display']
  density: AppearancePrefs['sessionDensity']
}

export interface SessionRowView {
  body: ReactNode
  /** Its classes. */
  shape: string
  /** All there is to say, whatever the person has chosen to see. */
  description: string | undefined
  /** Nothing but the time stands beside the title. */
  quiet: boolean
  /** Something has come that the person hasn't read. */
  fresh: boolean
}

/**
 * States drawn with the mark and word that they bring along. `stopping` also counts as live in
 * `statusOf`, which ranks higher, so its chip appears only once the failure is acknowledged and no
 * command runs.
 */
const markedStates = ['needs_you', 'blocked', 'reconnecting', 'offline', 'stopping', 'stopped']
/** These matter more than a command that runs. */
const urgentStates = ['needs_you', 'reconnecting', 'offline']

type Status = 'terminal' | 'live' | 'marked' | 'failed' | 'fresh' | null

/**
 * Tests each status by itself and then takes the first that applies. `fresh` is returned beside
 * it, because there can be news without a mark for it.
 */
function statusOf(looks: RowLooks, runsCommand: boolean) {
  const { archived, state, acknowledged, failed, unread, cutShort, inView } = looks
  if (archived) return { status: null, fresh: false }
  // A row without a state counts as `resting`, a name that none of the tests below look for.
  const name = state?.state ?? 'resting'
  const live = !acknowledged && (name === 'running' || name === 'stopping')
  const marked = markedStates.includes(name) && !(name === 'stopping' && runsCommand)
  // A failure gives way to a marked or live state. With `needs_you` and `failed` together the row
  // asks for the person and doesn't show the failure.
  const showsFailure = failed && !marked && !live
  // `ready` is news even with nothing unread. All the other signs and a conversation in view keep
  // a row from being fresh.
  const fresh = !inView && !live && !marked && !showsFailure && (unread > 0 || name === 'ready')
  // A running command hides a state such as `blocked`, but not the urgent ones, nor a failure that
  // is shown.
  const terminal = runsCommand && !showsFailure && !urgentStates.includes(name)
  // The order of these keys is the ranking, since `Object.entries` keeps it: moving one changes
  // what rows show. A reply that broke off loses its mark only here. With `unread: 1` and
  // `cutShort` the status is `null` while `fresh` stays true.
  const byRank = Object.entries({ terminal, live, marked, failed: showsFailure, fresh: fresh && !cutShort })
  return { status: (byRank.find(([, applies]) => applies)?.[0] ?? null) as Status, fresh }
}

/**
 * Most signs take the place of the time. It appears without a status, beside a fresh mark, and
 * beside a chip whose state the heading has already given.
 */
function drawStatus(status: Status, { state, acknowledged, saidAbove }: RowLooks, time: string | null): ReactNode {
  const running = translate('state.running')
  // An acknowledged failure takes the mark from the chip, but the word stays. Without a state
  // there is no chip.
  const chip = state && <MarkStatusChip mark={acknowledged ? null : state.mark} word={state.word} />
  const ready = <StatusLine markOnly state="ready" word={translate('state.ready')} size={10} />
  const withTime = (mark: ReactNode) => (
    <>
      <span className={saidAbove ? 'unseen' : list.mark}>{mark}</span>
      {time}
    </>
  )
  switch (status) {
    case 'terminal':
      return (
        <span className={list.terminal} role="img" aria-label={running}>
          <TerminalIcon size={14} />
        </span>
      )
    case 'live':
      return <StatusLine markOnly state="running" word={state?.word ?? running} />
    case 'marked':
      return saidAbove ? withTime(chip) : chip
    case 'failed':
      return <StatusLine state="blocked" word={translate('state.blocked')} size={12} />
    case 'fresh':
      return withTime(ready)
    default:
      return time
  }
}

/**
 * Texts that are ready to be shown. `null` leaves a piece out, and the separators next to it with
 * it.
 */
interface MetaProps {
  local: boolean
  model: string | null
  folder: string | null
  branch: string | null
  unreachable: string | null
  pull: string | null
}

/**
 * A separator stands only between two pieces that are there: `pier` and `fix` give `pier · fix`,
 * and an unreachable row without either shows its notice alone. `bdi` keeps a name written from
 * right to left from reordering its neighbours.
 */
const Meta = ({ local, model, folder, branch, unreachable, pull }: MetaProps) => (
  <span className={styles.meta}>
    {model && <span className={`${list.badge} cut`}>{model}</span>}
    {(folder || branch || unreachable) && (
      <span className={`${list.place} cut`}>
        {folder && local && <FolderIcon size={12} />}
        {folder && <bdi>{folder}</bdi>}
        {folder && branch && ' · '}
        {branch && <GitBranchIcon size={12} />}
        {branch && <bdi>{branch}</bdi>}
        {unreachable && (folder || branch) && ' · '}
        {unreachable}
      </span>
    )}
    {pull && <span className={list.pull}>{pull}</span>}
  </span>
)

export function buildSessionRowView(looks: RowLooks, runsCommand = false): SessionRowView {
  const { archived, seat, display, place, branch, prNumber, modelLabel, unread, updatedAt, now } = looks
  const { status, fresh } = statusOf(looks, runsCommand)
  const agent = seat.kind === 'acp' ? seat : null
  // Only an agent from outside lends its name to a conversation with a placeholder title; others
  // keep the title they have.
  const title = agent && isPlaceholderTitle(looks.title) ? agent.name : looks.title
  const model = modelLabel ?? agent?.name ?? null
  const pull = prNumber === null ? null : translate('pulls.number', { number: String(prNumber) })
  const unreachable = looks.unreachable && !archived ? translate('sessions.unreachable') : null

  // The focused density overrules every single choice of what to display.
  const shows = (name: keyof typeof display) => looks.density !== 'focused' && display[name]
  const time = looks.dated && shows('time') ? formatAge(updatedAt, now) : null
  // A model that equals the title isn't said twice, and the pull request follows the choice made
  // for branches. `unreachable` passes no such choice, so it brings up a second line even in the
  // focused density.
  const meta = {
    model: shows('model') && model !== title ? model : null,
    folder: shows('folder') ? place : null,
    branch: shows('branch') ? branch : null,
    pull: shows('branch') ? pull : null,
    unreachable,
  }
  const hasMeta = !archived && Object.values(meta).some(Boolean)

  // Goes by the data and not by `shows`, so hidden facts are still told. `modelLabel` is used here
  // and not `model`, whose fallback would repeat the agent's name. Empty entries are filtered out
  // when the parts are joined.
  const facts = [
    agent?.name,
    modelLabel,
    place,
    branch && translate('integrate.branch', { branch }),
    pull,
    unread > 0 && !looks.inView && translatePlural('nav.unread', unread),
    unreachable,
    // The list's clock ticks seldom: what has just happened would lie in its future.
    formatRelativeTime(updatedAt, Math.max(now, timeOf(updatedAt))),
  ]

  // A quiet row may still be fresh, as its ready mark doesn't count against it. It must have a
  // time to show, though: in the focused density, where `time` is `null`, no row is quiet.
  return {
    body: (
      <>
        {agent && (
          <BrandMark labelled kind="agent" name={agent.name} service={brandKeyFor(agent.name, agent.id)} size={16} />
        )}
        <span className={`${styles.label} cut`} dir="auto">
          {title}
        </span>
        <span className={styles.end} data-status={status ?? undefined}>
          {drawStatus(status, looks, time)}
        </span>
        {hasMeta && <Meta local={looks.local} {...meta} />}
      </>
    ),
    shape: joinClasses(styles.row, hasMeta && styles.stacked),
    description: facts.filter(Boolean).join(' · ') || undefined,
    quiet: !archived && (status === null || status === 'fresh') && !hasMeta && time !== null,
    fresh,
  }
}
