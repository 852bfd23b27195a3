/** The conversation at a glance: its agents and people, what waits and what happened, and the files that changed. */
import { formatClockTime, formatOrList } from '#renderer/foundation/texts/formats.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import type { EngineItem } from '#core/engine/conversation.ts'
import type { ThreadMember } from '#renderer/foundation/wire/platform.ts'
import { agentViewByKey, stepLabel } from './agentView.ts'
import { approversOf } from './approvalView.ts'
import { byOutline } from './entryList.ts'
import { remembered } from './identity.ts'
import { readPatch } from './patch.ts'
import { isAuthorMe } from './permissions.ts'
import { changedFilePath, firstTextField, itemToolInput } from './tools.ts'
import type {
  AgentView,
  ApprovalView,
  ChangedFile,
  PersonView,
  ThreadActivity,
  ThreadOverview,
  ThreadState,
} from './types.ts'

/**
 * Only the person and the flag are handed on, not the state, so a new state with the same person
 * leads to the same arguments.
 */
export const personView = (state: ThreadState, person: ThreadMember): PersonView =>
  viewOfPerson(person, person.id === state.me)

const viewOfPerson = remembered(({ id, name, initials, role }: ThreadMember, you: boolean): PersonView => {
  // "one two three" gives "OT": the first two words count. Spreading a word takes its first full
  // character, where an index could cut a surrogate pair in half. These letters are used only if
  // the person has no initials of their own.
  const letters = name
    .trim()
    .split(/\s+/)
    .slice(0, 2)
    .map((word) => [...word][0] ?? '')
  return {
    id,
    name,
    initials: initials || letters.join('').toUpperCase(),
    role,
    roleWord: translate(`role.${role}`),
    you,
  }
})

type Sections = ThreadOverview['sections']

export function overviewSections(
  state: ThreadState,
  vuzezName: string,
  agents: readonly AgentView[],
  approvals: readonly ApprovalView[],
  people: readonly PersonView[],
): Sections {
  const names = approversOf(state)
  // Environment and branch are looked up separately, each from the last started agent that has
  // one, so they may come from different agents.
  const environment = agents.findLast((agent) => agent.started && agent.environment)?.environment
  const branch = agents.findLast((agent) => agent.started && agent.branch)?.branch
  // Activities without text are dropped before counting, so the count matches the lines that are
  // listed.
  const activity = state.activity.flatMap((activity) => {
    const text = activityText(state, activity, vuzezName)
    return text ? activityItem(activity, text) : []
  })
  return {
    agents: { count: agents.length, items: agents },
    approvals: {
      count: approvals.length,
      items: approvals,
      approvers: names.length ? translate('approval.can_approve', { names: formatOrList(names) }) : null,
    },
    environment: environment ? { name: environment } : null,
    people: people.length ? { count: people.length, items: people } : null,
    activity: { count: activity.length, items: activity },
    changes: changesOf(state, agents),
    git: branch ? { branch } : null,
  }
}

/**
 * The text is an argument because one activity can read differently later, as when its step is no
 * longer running.
 */
const activityItem = remembered(({ id, at }: ThreadActivity, text: string) => ({ id, text, time: formatClockTime(at) }))

/** Empty for what isn't worth a line. */
export function activityText(state: ThreadState, activity: ThreadActivity, vuzezName: string): string {
  const { actor, label, remember } = activity
  const agent = activity.agentKey === null ? null : agentViewByKey(state, activity.agentKey)
  const title = agent?.title ?? ''
  const reason = agent?.reason ?? ''
  const name = actor?.name ?? translate('activity.someone')
  // Without an actor this is true only where the conversation has no id, that is, on the person's
  // own computer.
  const mine = isAuthorMe(state, actor)
  switch (activity.kind) {
    case 'started':
      return translate('activity.started', { name: vuzezName, title })
    case 'step': {
      // The activity's label is compared with the raw label in the state, while whether the step
      // runs is taken from the agent's view. Only a label equal to that of the last step can read
      // as running.
      const last = state.agents.get(activity.agentKey ?? '')?.steps.at(-1)?.label
      const isRunning = last === label && agent?.steps.at(-1)?.state === 'running'
      return label ? stepLabel(label, isRunning) : ''
    }
    case 'allowed':
      if (mine) return translate(remember ? 'activity.you_allowed_conversation' : 'activity.you_allowed_once')
      return translate(remember ? 'activity.allowed_conversation' : 'activity.allowed_once', { name })
    case 'denied':
      return mine ? translate('activity.you_denied') : translate('activity.denied', { name })
    case 'stopped':
      // A reason takes precedence over the actor, who is then not named.
      if (reason) return translate('common.pair', { a: translate('notice.stopped', { title }), b: reason })
      return actor ? translate('activity.stopped', { name, title }) : translate('notice.stopped', { title })
    case 'ready':
      return translate('activity.ready', { title })
    case 'blocked':
      return translate('activity.blocked', { title, reason })
  }
}

/** Each file once, with its last change: those of the conversation itself, then those of its agents. */
function changesOf({ entries }: ThreadState, agents: readonly AgentView[]): Sections['changes'] {
  // The copy keeps the agents' changes out of the map that ownChanges returned. Setting a known
  // path replaces the change but keeps its place: own files a and b, then an agent's a and c, give
  // a, b, c, with a as the agent left it.
  const files = new Map(ownChanges(entries))
  for (const { changes } of agents) for (const change of changes) files.set(change.path, change)
  return files.size ? { count: files.size, paths: [...files.keys()], files: [...files.values()] } : null
}

/**
 * Several changes of one path aren't added up; the counts are those of the last one.
 */
const ownChanges = byOutline((entries): ReadonlyMap<string, ChangedFile> => {
  const files = new Map<string, ChangedFile>()
  for (const entry of entries) {
    const change = entry.kind === 'tool' && entry.item.kind === 'file_change' ? changeOf(entry.item) : null
    if (change) files.set(change.path, change)
  }
  return files
})

/**
 * Null means that the item names no file. Where the patch is absent or has no counted lines, both
 * counts are null, not 0, so an unknown size isn't shown as "nothing changed". A patch with 3
 * added lines and 1 removed gives 3 and 1.
 */
const changeOf = remembered((item: EngineItem): ChangedFile | null => {
  const path = changedFilePath(item)
  if (path === null) return null
  const patch = firstTextField(itemToolInput(item), ['patch', 'diff'])
  const { added, removed } = readPatch(patch ?? '')
  return added || removed
    ? { path, added, removed, patch }
    : { path, added: null, removed: null, ...(patch && { patch }) }
})
