/** One Vuzez for all conversations: which of them it speaks of, what it says, and what opens when somebody clicks it. */
import type { VuzezJob, VuzezNeed } from '#core/vuzez/job.ts'
import { vuzezNeedKey } from '#core/vuzez/merge.ts'
import { formatClockTime } from '#renderer/foundation/texts/formats.ts'
import { translate, translatePlural } from '#renderer/foundation/texts/texts.ts'
import { attentionRank } from '#renderer/foundation/thread/attention.ts'
import type { AgentState, VuzezAct, VuzezMark, VuzezStateName } from '#renderer/foundation/thread/types.ts'

/**
 * What one moment of all conversations comes to, built by aggregateVuzez. The hold logic compares
 * some of its fields to decide whether a look is new, while needs and endings pass through without
 * restarting it.
 */
export interface VuzezLook {
  name: string
  state: VuzezStateName
  act: VuzezAct
  mark: VuzezMark | null
  /** What it is doing: 'waiting', 'done', 'delegating', or what the conversation it speaks of does. */
  kind: string | null
  caption: string
  /** For who doesn't see it. */
  label: string
  /**
   * A single waiting or ended conversation opens directly, several waiting ones open the list, and
   * everything else leads home, running work included.
   */
  target: { kind: 'home' } | { kind: 'job'; id: string } | { kind: 'list' }
  /** Names the ending that it celebrates. */
  turn: string | null
  /** What it turns into by itself. */
  settles: { act: VuzezAct; caption: string; mark: VuzezMark | null; afterMs: number } | null
  /** Small ones beside it, for work elsewhere. */
  companions: number
  /**
   * Leaves out the Vuzez's own conversation and isn't capped, unlike `companions`, which stops at
   * three.
   */
  runningJobs: number
  agents: number
  spans: VuzezJob['spans']
  failed: VuzezJob['failed']
  /**
   * Counts all that wait, so it can exceed the length of `needs`, which ends at seven.
   */
  needsCount: number
  /** The first of those that wait for the person. */
  needs: VuzezNeedRow[]
  /** Endings that the person hasn't seen. */
  endings: { id: string; kind: 'ready' | 'blocked' }[]
  /**
   * Keys of all open needs in the order of the jobs, without the limit of `needs`.
   */
  heldNeeds: string[]
  viewedNeed: string | null
}

export interface VuzezNeedRow extends VuzezNeed {
  id: string
  label: string
  /** Null for the Vuzez's own conversation. */
  subject: string | null
  detail: string
}

export interface LookOptions {
  name: string
  /** The conversation that the person looks at. */
  inView: string | null
  /**
   * Asked with the token of an outcome, so a later ending with another token in the same
   * conversation can be unseen again.
   */
  seen(id: string, token: string): boolean
}

export const LIVE_AGENT_STATES: ReadonlySet<AgentState> = new Set(['starting', 'running', 'needs_you', 'stopping'])

/** The same need of the same conversation has the same key, in `heldNeeds` and in rows. */
export const heldNeedKey = ({ id, need }: Pick<VuzezJob, 'id' | 'need'>) => need && `${id}\0${vuzezNeedKey(need)}`
/**
 * Gives the key of heldNeedKey because needRow copies the need's own fields into the row.
 */
export const needRowKey = (row: VuzezNeedRow) => `${row.id}\0${vuzezNeedKey(row)}`

const withWhat = (state: string, what: string | null | undefined) =>
  what ? translate('state.with', { state, what }) : state

/**
 * With a subject it reads like "Needs you · Job a · approve a command"; without one the middle
 * part falls away.
 */
export const needsCaption = (subject: string | null, what: string) =>
  withWhat(translate('state.needs_you'), subject ? translate('common.pair', { a: subject, b: what }) : what)

/** A conversation with what the look needs to know of it. */
interface Told {
  job: VuzezJob
  status: VuzezStateName
  /** As the person knows it; null for the Vuzez's own. */
  subject: string | null
  unseen: VuzezJob['outcome']
}

/**
 * First gives each job a status and a subject, then groups them, lets shownFor choose the state
 * and words, and adds counts and lists that cover all jobs whatever was chosen.
 */
export function aggregateVuzez(jobs: readonly VuzezJob[], { name, inView, seen }: LookOptions): VuzezLook {
  // Lower case, so that "JOB A" in the cloud is told apart from a local "Job a".
  const localTitles = new Set(jobs.filter(({ cloud }) => !cloud).map(({ title }) => title.toLowerCase()))
  const all = jobs.map((job): Told => {
    const unseen = job.outcome && !seen(job.id, job.outcome.token) ? job.outcome : null
    return { job, unseen, status: statusOf(job, unseen), subject: subjectOf(job, localTitles) }
  })
  // `filter` has made a new array, so sorting it leaves the order of `all` alone.
  const needing = all.filter(({ status }) => status === 'needs_you').sort(byAge)
  const running = all.filter(({ status }) => status === 'running')
  const away = running.filter(({ job }) => !job.home)
  const agents = jobs.reduce((sum, job) => sum + job.agents, 0)
  const viewed = jobs.find(({ id }) => id === inView)

  // `focus` is taken out because it serves only to find spans and failure below and is no part of
  // the look. When several conversations wait there is none, and these become empty and null.
  const { focus, ...shown } = shownFor(all, { needing, running, away, agents, inView })
  return {
    ...{ name, ...shown, label: translate('vuzez.label', { name, caption: shown.caption }) },
    companions: Math.min(3, away.length),
    runningJobs: away.length,
    agents,
    spans: focus?.job.spans ?? [],
    failed: focus?.job.failed ?? null,
    needsCount: needing.length,
    needs: needing.slice(0, 7).map((told) => needRow(told, name)),
    endings: all.flatMap(({ job: { id }, unseen }) =>
      unseen ? { id, kind: unseen.kind === 'failed' ? ('blocked' as const) : ('ready' as const) } : [],
    ),
    heldNeeds: jobs.flatMap((job) => (job.state === 'needs_you' && heldNeedKey(job)) || []),
    viewedNeed: viewed?.state === 'needs_you' ? heldNeedKey(viewed) : null,
  }
}

/**
 * The order decides: an open need comes first, then work that goes on, and only then an unseen
 * ending. A conversation that runs again therefore doesn't show its earlier outcome.
 */
function statusOf({ state, need }: VuzezJob, unseen: VuzezJob['outcome']): VuzezStateName {
  if (state === 'needs_you' && need) return 'needs_you'
  if (state === 'running' || state === 'stopping') return state
  if (unseen) return unseen.kind === 'failed' ? 'blocked' : 'ready'
  // Waiting without a need to show would give the person nothing to answer, so it counts as
  // running.
  return state === 'needs_you' ? 'running' : state
}

function subjectOf({ home, cloud, title }: VuzezJob, localTitles: ReadonlySet<string>): string | null {
  if (home || !title) return null
  // Only the cloud one gets its place added, and only beside a local one of the same title; two
  // cloud ones of the same name stay alike.
  const isDouble = cloud && localTitles.has(title.toLowerCase())
  return isDouble ? translate('common.pair', { a: title, b: translate('vuzez.place.cloud') }) : title
}

const byId = (a: Told, b: Told) => (a.job.id < b.job.id ? -1 : 1)
/**
 * A need of unknown age sorts before all that have a time.
 */
const sinceOf = ({ job }: Told) => job.need?.since ?? Number.NEGATIVE_INFINITY
const endOf = ({ unseen }: Told) => unseen?.at ?? 0
/** Minus infinity from itself is no number. */
const byAge = (a: Told, b: Told) => (sinceOf(a) === sinceOf(b) ? byId(a, b) : sinceOf(a) - sinceOf(b))
/**
 * Equal times fall back to the id, so the choice doesn't hang on the order of the jobs.
 */
const latestFirst = (a: Told, b: Told) => endOf(b) - endOf(a) || byId(a, b)

function needRow({ job: { id, need }, subject }: Told, name: string): VuzezNeedRow {
  // Relies on being called for `needing` alone: statusOf gives needs_you only where there is a
  // need.
  const { what, since } = need!
  const detail = since === null ? what : translate('common.pair', { a: what, b: formatClockTime(since) })
  return { ...need!, id, label: subject ?? name, subject, detail }
}

type Shown = Pick<VuzezLook, 'state' | 'act' | 'mark' | 'kind' | 'caption' | 'target' | 'turn' | 'settles'> & {
  /** The conversation that it speaks of. */
  focus: Told | undefined
}

interface Groups {
  needing: Told[]
  running: Told[]
  /** Running, and not the Vuzez's own conversation. */
  away: Told[]
  agents: number
  inView: string | null
}

/** The most urgent status speaks for all. */
function shownFor(all: readonly Told[], { needing, running, away, agents, inView }: Groups): Shown {
  // A lower rank is more urgent. Starting from resting makes an empty list rest, and on equal rank
  // the earlier one stays.
  const state = all.reduce<VuzezStateName>(
    (worst, { status }) => (attentionRank(status) < attentionRank(worst) ? status : worst),
    'resting',
  )
  const word = translate(`state.${state}`)
  const rest: Shown = {
    ...{ state, act: 'rest', mark: null, kind: null, caption: word, target: { kind: 'home' } },
    ...{ turn: null, settles: null, focus: undefined },
  }
  const same = all.filter(({ status }) => status === state)
  // Set only when exactly one conversation has the state, as a caption can name no more than one.
  const only = same.length === 1 ? same[0] : undefined

  switch (state) {
    case 'needs_you': {
      const target = only ? ({ kind: 'job', id: only.job.id } as const) : ({ kind: 'list' } as const)
      const caption = only
        ? needsCaption(only.subject, only.job.need!.what)
        : withWhat(word, translatePlural('vuzez.jobs', needing.length))
      return { ...rest, act: 'needs', mark: 'lantern', kind: 'waiting', caption, target, focus: only }
    }
    case 'blocked':
    case 'ready': {
      // Any state but resting was taken from a member of `all`, so `same` has at least one here.
      // Of endings at 1 and 2, the one at 2 is told.
      const focus = same.sort(latestFirst)[0]!
      const caption = withWhat(word, focus.subject)
      const about = { ...rest, caption, focus, target: { kind: 'job', id: focus.job.id } } as const
      if (state === 'blocked') return { ...about, act: 'hmm', mark: 'danger' }
      // Only the act changes after 2400 ms; caption and mark stay. The token goes into `turn`, by
      // which the hold recognises an ending already celebrated.
      const settles = { act: 'rest', caption, mark: 'ready', afterMs: 2400 } as const
      return { ...about, act: 'done', mark: 'ready', kind: 'done', turn: focus.unseen!.token, settles }
    }
    case 'running': {
      // The conversation in view goes first, then the only one elsewhere, then the first that
      // runs. `running` can't be empty in this case.
      const focus = running.find(({ job }) => job.id === inView) ?? (away.length === 1 ? away[0] : running[0])
      const delegates = running.some(({ job }) => job.act === 'group' || job.kind === 'delegating')
      // `agents` is the sum over all jobs, so one conversation with two agents is already a group.
      const isGroup = away.length > 1 || agents > 1 || delegates
      // Two or more elsewhere are counted, one is named, and when only the Vuzez's own
      // conversation runs the caption is the bare state.
      const what = away.length > 1 ? translatePlural('vuzez.jobs', away.length) : away[0]?.subject
      const kind = isGroup ? 'delegating' : (focus?.job.kind ?? null)
      return { ...rest, act: isGroup ? 'group' : 'busy', mark: 'live', kind, caption: withWhat(word, what), focus }
    }
    case 'stopping':
      return { ...rest, act: 'busy', caption: withWhat(word, only?.subject), focus: only }
    case 'stopped': {
      // After 4000 ms the caption turns to that of resting, though the state remains stopped.
      const settles = { act: 'rest', caption: translate('state.resting'), mark: null, afterMs: 4000 } as const
      return { ...rest, caption: withWhat(word, only?.subject), settles }
    }
    case 'reconnecting':
    case 'offline':
      return { ...rest, act: 'still' }
    case 'resting':
      return rest
  }
}
