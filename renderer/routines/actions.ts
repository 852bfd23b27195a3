/** What can be done with work that runs by itself, from the palette and from the menus of its rows. */
import { chordBinding } from '#core/keys/chords.ts'
import { ask } from '#renderer/foundation/failure/ask.ts'
import {
  cancelCheckIn,
  cancelTask,
  type ErrorText,
  engineErrorText,
  markTaskDone,
  pauseAutomation,
  resumeAutomation,
  runAutomationNow,
} from '#renderer/foundation/schedule/client.ts'
import { getMaintainerState, maintainedById, maintainedNamed } from '#renderer/foundation/maintainer/state.ts'
import type { TextValues } from '#renderer/foundation/texts/createTexts.ts'
import type { TextKey } from '#renderer/locales/en/index.ts'
import { orNotDone } from '#renderer/shell/actions/runs/outcomes.ts'
import type { Action, ActionTarget, CommandContext } from '#renderer/shell/actions/types.ts'
import { keepTyping } from '#renderer/shell/keyboard/typingAhead.ts'
import { RoutinesSlot } from '#renderer/shell/slots.ts'
import { openRoutineHistory } from '#renderer/shell/stores/routineHistory.ts'
import { closeRoutinesAndOpen, openRoutines, setRoutinesAsk } from '#renderer/shell/stores/routines.ts'
import { createStarterRoutine, starterIds } from './starters/starters.ts'

/**
 * Null means that it went well. Any other text is shown as it stands, and an empty one gives way
 * to a general message, which is why `||` is used and not `??`. If `ended` rejects, no toast comes
 * from here.
 */
async function tell({ s }: CommandContext, ended: Promise<ErrorText>, done: TextKey, values?: TextValues) {
  const problem = await ended
  s.toast(problem === null ? s.says(done, values) : problem || s.says('actions.not_done'))
}

/**
 * Shared by routines, check-ins and tasks, as each has a `threadId`. Their `when` already asks for
 * one; the check here also satisfies the type.
 */
const openThread = ({ app }: CommandContext, { threadId }: { threadId: string | null }) =>
  threadId !== null && closeRoutinesAndOpen(app.open, threadId)

// The page ---------------------------------------------------------------------------------------------------------------

const onApp = { on: ['app'], group: 0, opens: RoutinesSlot } as const

/** The conversation that a check-in is meant for; null where none can take it. */
function checkInThread({ app }: CommandContext, target: ActionTarget<'app' | 'conversation'>): string | null {
  // Only a single chosen conversation counts. With two of them, or from the app, it is the active
  // one.
  const id = target.kind === 'conversation' && target.ids.length === 1 ? target.ids[0]! : app.activeId
  // A row with a `group` can't take a check-in. An id that isn't among the rows is passed on as it
  // is.
  return app.conversations.some((row) => row.id === id && row.group) ? null : id
}

/** Those that report to the person: into the home conversation, or started from a card. */
async function setReports(context: CommandContext, isOn: boolean): Promise<ErrorText> {
  const { api, app, s } = context
  // The list is asked for anew each time. If it doesn't come, the problem is answered before
  // anything has been changed.
  const told = await ask(api, 'GET /v1/automations')
  if (!told.body) return engineErrorText(told) ?? ''
  const names = starterIds.map((id) => s.says(`routines.${id}.name`))
  // A routine with a conversation counts only if that is the home one. One without is known by its
  // name alone, which must equal a starter's name as `s.says` gives it now, so a renamed one is
  // left alone.
  const reports = told.body.filter(({ destination_thread_id: thread, name }) =>
    thread ? thread === app.homeId : names.includes(name),
  )
  const change = isOn ? resumeAutomation : pauseAutomation
  // Only those that have to change: resuming takes the paused ones, pausing the active ones. A
  // routine with another status is touched by neither.
  const others = reports.filter(({ status }) => status === (isOn ? 'paused' : 'active'))
  // All are sent at once, so one that fails doesn't hold up the rest. Of several problems the
  // first in the list's order is told. With nothing to change the answer is null, which `tell`
  // reports as done.
  const problems = await Promise.all(others.map((routine) => change(api, routine)))
  return problems.find((problem) => problem !== null) ?? null
}

/**
 * `onApp` is spread first in each, so that an action can replace its parts, as the check-in does
 * with `on`.
 */
const pageActions: Action<'app' | 'conversation'>[] = [
  {
    ...onApp,
    id: 'routines.open',
    label: 'routines.action.open',
    slash: ['automation', 'automations'],
    leadsAway: true,
    run: () => openRoutines('routines'),
  },
  {
    ...onApp,
    id: 'routines.new',
    label: 'routines.action.new',
    leadsAway: true,
    run() {
      keepTyping()
      openRoutines('routines')
      setRoutinesAsk({ kind: 'new' })
    },
  },
  {
    ...onApp,
    id: 'routines.check_in',
    on: ['app', 'conversation'],
    label: 'routines.action.check_in',
    letter: 'L',
    run(context, target) {
      keepTyping()
      // The question is put even where no conversation can take the check-in; it then carries
      // null.
      setRoutinesAsk({ kind: 'check_in', threadId: checkInThread(context, target) })
    },
  },
  {
    ...onApp,
    id: 'routines.brief',
    label: 'routines.action.brief',
    async run(context) {
      const { api, app, s } = context
      // The page opens before the first wait, so the person sees it while the workspace is still
      // being asked for.
      openRoutines('routines')
      const { workspace } = await api.state()
      const made = createStarterRoutine(app, api, workspace, 'brief')
      await tell(context, made, 'routines.started', { name: s.says('routines.brief.name') })
    },
  },
  {
    ...onApp,
    id: 'routines.pause_check_ins',
    label: 'routines.action.pause_check_ins',
    run: (context) => tell(context, setReports(context, false), 'routines.check_ins_paused'),
  },
  {
    ...onApp,
    id: 'routines.resume_check_ins',
    label: 'routines.action.resume_check_ins',
    run: (context) => tell(context, setReports(context, true), 'routines.check_ins_resumed'),
  },
]

// Rows -------------------------------------------------------------------------------------------------------------------

const onRoutine = { on: ['routine'], group: 81, palette: false } as const

/**
 * The groups set the order around the usual 81: opening has 80, deleting 89. Where `when` can't
 * say yes, it gives either false or the key of a text with the reason.
 */
const routineActions: Action<'routine'>[] = [
  {
    ...onRoutine,
    id: 'routine.open',
    label: 'routines.action.open_conversation',
    menuKeys: chordBinding('Enter'),
    group: 80,
    when: (_, { threadId }) => threadId !== null || 'routines.where.new',
    run: openThread,
  },
  {
    ...onRoutine,
    id: 'routine.run',
    label: 'routines.action.run_now',
    letter: 'R',
    // A `taskId` is there while a run is under way. Running again is then refused with a reason,
    // and stopping, further down, is offered only then.
    when: (_, { taskId }) => taskId === null || 'actions.still_working',
    run: (context, { id }) => tell(context, runAutomationNow(context.api, id), 'routines.run_requested'),
  },
  {
    ...onRoutine,
    id: 'routine.stop',
    label: 'action.stop',
    letter: 'S',
    when: (_, { taskId }) => taskId !== null,
    // `when` has ruled null out already, but the compiler can't know that, and `cancelTask` needs
    // an id.
    run: (context, { taskId, name }) =>
      taskId !== null && tell(context, cancelTask(context.api, taskId), 'routines.stopped', { name }),
  },
  {
    ...onRoutine,
    id: 'routine.pause',
    label: 'routines.action.pause',
    letter: 'P',
    // Pausing and resuming share the letter P. They never apply together, since one needs `paused`
    // to be false and the other true. A routine that is paused and over has neither.
    when: (_, { paused }) => !paused,
    run: (context, routine) =>
      tell(context, pauseAutomation(context.api, routine), 'routines.paused_toast', { name: routine.name }),
  },
  {
    ...onRoutine,
    id: 'routine.resume',
    label: 'routines.action.resume',
    letter: 'P',
    when: (_, { paused, over }) => paused && !over,
    run: (context, routine) =>
      tell(context, resumeAutomation(context.api, routine), 'routines.resumed', { name: routine.name }),
  },
  {
    ...onRoutine,
    id: 'routine.edit',
    label: 'routines.action.edit',
    letter: 'E',
    run: (_, { id }) => setRoutinesAsk({ kind: 'edit', id }),
  },
  {
    ...onRoutine,
    id: 'routine.history',
    label: 'routines.action.history',
    letter: 'H',
    run: (_, { id, name }) => openRoutineHistory(id, name),
  },
  {
    ...onRoutine,
    id: 'routine.delete',
    label: 'actions.delete',
    letter: 'D',
    menuKeys: chordBinding('Mod+Backspace'),
    group: 89,
    danger: true,
    // Deletes nothing itself. It puts the question, with the name to show in it.
    run: (_, { id, name }) => setRoutinesAsk({ kind: 'delete', id, name }),
  },
]

const checkInActions: Action<'check_in'>[] = [
  {
    on: ['check_in'],
    id: 'check_in.open',
    label: 'routines.action.open_conversation',
    menuKeys: chordBinding('Enter'),
    group: 80,
    palette: false,
    // Plain false here, where a routine without a conversation gives a reason.
    when: (_, { threadId }) => threadId !== null,
    run: openThread,
  },
  {
    on: ['check_in'],
    id: 'check_in.cancel',
    label: 'routines.action.cancel_check_in',
    letter: 'C',
    group: 89,
    palette: false,
    danger: true,
    // Once a check-in is no longer pending, there is nothing left to cancel.
    when: (_, { pending }) => pending,
    run: (context, { id }) => tell(context, cancelCheckIn(context.api, id), 'routines.check_in_canceled'),
  },
]

const onTask = { on: ['task'], group: 81, palette: false } as const

const taskActions: Action<'task'>[] = [
  {
    ...onTask,
    id: 'task.open',
    label: 'routines.action.open_conversation',
    menuKeys: chordBinding('Enter'),
    group: 80,
    when: (_, { threadId }) => threadId !== null,
    run: openThread,
  },
  {
    ...onTask,
    id: 'task.stop',
    label: 'action.stop',
    letter: 'S',
    // Stopping and marking as done exclude each other: the first needs a running task, the second
    // one that has ended, and says so otherwise.
    when: (_, { running }) => running,
    run: (context, { id }) => tell(context, cancelTask(context.api, id), 'routines.task_stopped'),
  },
  {
    ...onTask,
    id: 'task.done',
    label: 'routines.action.mark_done',
    letter: 'D',
    when: (_, { running }) => !running || 'actions.still_working',
    run({ s }, { id }) {
      // Takes effect at once, with no answer to wait for. The function given to the toast takes
      // the mark back.
      markTaskDone(id, true)
      s.toast(s.says('routines.task_done'), () => markTaskDone(id, false))
    },
  },
]

// Repositories -----------------------------------------------------------------------------------------------------------

const repositoryActions: Action<'repository'>[] = [
  {
    on: ['repository'],
    id: 'repository.open',
    label: 'maintainer.action.open_repository',
    menuKeys: chordBinding('Enter'),
    group: 80,
    palette: false,
    opens: RoutinesSlot,
    // Other lists have repositories too, and know them by ids of their own.
    when: (_, { name }) => maintainedNamed(getMaintainerState(), name) !== undefined,
    // The row is matched by name and the page opened by the maintainer's own id, so it is looked
    // up again here. Should the repository have gone since `when` was asked, the id is undefined.
    run: (_, { name }) => openRoutines('repository', maintainedNamed(getMaintainerState(), name)?.id),
  },
]

/**
 * Has no group, unlike the others: each ticket action names its own, 80 for what leads to the web
 * and 81 for what changes the ticket.
 */
const onTicket = { on: ['ticket'], palette: false } as const

/** Only who is on the page of a repository needs it. */
const askMaintainer = () => import('#renderer/foundation/maintainer/client.ts')

const ticketActions: Action<'ticket'>[] = [
  {
    ...onTicket,
    id: 'ticket.github',
    label: 'maintainer.action.github',
    letter: 'G',
    group: 80,
    when: (_, { url }) => url !== null,
    // The `!` rests on `when` above, which offers this only with an address. The same goes for the
    // pull request below.
    run: (context, { url }) => orNotDone(context, () => context.api.openExternal(url!)),
  },
  {
    ...onTicket,
    id: 'ticket.pr',
    label: 'action.open_pr',
    letter: 'P',
    group: 80,
    when: (_, { pr }) => pr !== null,
    run: (context, { pr }) => orNotDone(context, () => context.api.openExternal(pr!)),
  },
  {
    ...onTicket,
    id: 'ticket.allow',
    label: 'maintainer.action.allow',
    letter: 'A',
    group: 81,
    when: (_, { needs }) => needs,
    async run(context, ticket) {
      // The new limit is worked out with the repository's limit per ticket, so the repository must
      // still be known. If it isn't, this ends without a toast.
      const repository = maintainedById(getMaintainerState(), ticket.repoId)
      if (!repository) return
      // The client is loaded on the first use; later calls get the same module.
      const { raiseTicketLimit } = await askMaintainer()
      const raised = raiseTicketLimit(context.api, ticket.repoId, ticket, repository.limit.perTicketUsd)
      await tell(context, raised, 'maintainer.allowed_more', { name: ticket.title })
    },
  },
  {
    ...onTicket,
    id: 'ticket.stop',
    label: 'action.stop',
    letter: 'S',
    group: 81,
    // A ticket that `needs` something can be stopped as well as allowed more, even when it isn't
    // running.
    when: (_, { needs, running }) => needs || running,
    async run(context, { repoId, id, title }) {
      const { stopTicket } = await askMaintainer()
      await tell(context, stopTicket(context.api, repoId, id), 'routines.stopped', { name: title })
    },
  },
]

/**
 * Each list is typed for its own kind of target, and a function that takes only a routine doesn't
 * fit where any target may come. The cast joins them all the same; from here on it is `on` that
 * must keep each action with its own kind.
 */
export const routinesActions = [
  ...pageActions,
  ...routineActions,
  ...checkInActions,
  ...taskActions,
  ...repositoryActions,
  ...ticketActions,
] as Action[]
