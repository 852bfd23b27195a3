/** What the person does to a conversation from the list. */
import { pause, systemClock } from '#core/clock.ts'
import { draftScope } from '#renderer/foundation/kept/drafts.ts'
import { forgetConversation } from '#renderer/foundation/kept/records.ts'
import { HOST_CAN } from '#renderer/foundation/page/host.ts'
import { returnedSessions } from '#renderer/foundation/state/conversations/remembered.ts'
import { conversationTitle } from '#renderer/foundation/state/conversations/title.ts'
import { threadSummaries } from '#renderer/foundation/state/summaries/summaries.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { translateLive } from '#renderer/foundation/texts/useLocale.tsx'
import * as threads from '#renderer/foundation/threadActions/changes.ts'
import { announce } from '#renderer/kit/core/page/announce.ts'
import { prefersReducedMotion } from '#renderer/kit/styled/motion.ts'
import { scheduleDelete } from '#renderer/shell/actions/pendingDeletes.ts'
import { focusedRowId } from '#renderer/shell/actions/rowCommands.ts'
import { setSessionHidden } from '#renderer/sidebar/list/hidden.ts'
import { mark } from './marks.ts'
import { type ActionNeeds, reloadLists } from './needs.ts'
import { offerUndo } from './undo.ts'
import { offerWorktreeCleanup, warnOfMissingFolder } from './worktreeCleanup.ts'

/** So long a row takes to leave. */
const exitMs = 140

export type SessionActions = ReturnType<typeof createSessionActions>

export function createSessionActions(needs: ActionNeeds) {
  const { api, app, registry, toasts, marks } = needs
  const summaries = threadSummaries(api)
  /** Those whose way into the archive, or out of it, isn't answered yet. */
  const moving = new Set<string>()
  const rowOf = (id: string) => app.getState().conversations.find((row) => row.id === id)
  const isActive = (id: string) => app.getState().activeId === id
  const notDone = () => void toasts.add({ title: translateLive('sessions.not_done') })
  const stillWorks = () => void toasts.add({ title: translateLive('sessions.kept_working') })

  function targetOf(id: string): threads.ThreadTarget {
    const isShared = rowOf(id)?.group || marks.getState().platformArchived.has(id)
    return isShared || !HOST_CAN.thisComputer ? 'platform' : 'engine'
  }

  const workspaceOf = (id: string) => (targetOf(id) === 'engine' && summaries.get(id)?.workspace) || null

  function open(id: string) {
    needs.onNavigate()
    const unfollowed = rowOf(id) ? undefined : summaries.get(id)
    if (unfollowed && !unfollowed.archived) app.getState().openResumed(id, conversationTitle(null, unfollowed))
    else app.getState().open(id)
  }

  /** An empty title gives it back the one that its first message makes. */
  async function rename(id: string, title: string) {
    const over = rowOf(id)?.title ?? summaries.get(id)?.title ?? undefined
    if (!(await threads.patchThread(api, id, { title }, targetOf(id)))) return notDone()
    const renamed = new Map(marks.getState().renamed)
    if (title) renamed.set(id, { title: conversationTitle(null, { title }), over })
    else renamed.delete(id)
    marks.setState({ renamed })
    await reloadLists(needs)
  }

  /** `quiet` is for taking it back: nothing moves, nothing is offered. */
  async function archiveSession(id: string, archived: boolean, quiet = false): Promise<void> {
    if (moving.has(id)) return
    moving.add(id)
    const target = targetOf(id)
    const workspace = workspaceOf(id)
    const slides = archived && !quiet && !prefersReducedMotion()
    mark(marks, 'exiting', [id], slides)
    const change = threads.archiveThread(api, id, target, archived)
    const [problem] = await Promise.all([change, slides && pause(systemClock, exitMs)])
    moving.delete(id)
    mark(marks, 'exiting', [id], false)
    if (problem === 'working') return stillWorks()
    if (problem) return notDone()
    if (!archived) announce(translate('sessions.unarchived'))

    marks.setState({ archived: new Map(marks.getState().archived).set(id, archived) })
    if (target === 'platform') mark(marks, 'platformArchived', [id], archived)
    else if (!archived) returnedSessions.add(id)
    // In the composer the key for undo would belong to the text.
    if (archived && isActive(id)) app.getState().startNew({ keepsFocus: focusedRowId() !== null })
    let isUndone = false
    if (archived && !quiet) {
      offerUndo(toasts, translateLive('toast.archived'), () => {
        isUndone = true
        void archiveSession(id, false, true)
      })
    }
    await reloadLists(needs)
    if (quiet || !workspace) return
    if (archived) await offerWorktreeCleanup(needs, workspace, id, id, () => !isUndone)
    else await warnOfMissingFolder(needs, id, workspace)
  }

  function deleteSession(id: string) {
    const target = targetOf(id)
    const workspace = workspaceOf(id)
    const unsent = draftScope(needs.person(), id)
    const wasActive = isActive(id)
    if (wasActive) app.getState().startNew({ keepsFocus: true })

    const cancel = scheduleDelete(id, async () => {
      // A toast that is being read stays longer than its time, and would offer what can no longer be done.
      endOffer()
      const status = (await threads.deleteThread(api, id, target)) ?? 0
      if (status === 409) return stillWorks()
      if (status < 200 || status >= 300) return notDone()
      summaries.forget(id)
      mark(marks, 'platformArchived', [id], false)
      const archived = new Map(marks.getState().archived)
      if (archived.delete(id)) marks.setState({ archived })
      await Promise.all([forgetConversation(unsent), reloadLists(needs)])
      await offerWorktreeCleanup(needs, workspace, id, null)
    })
    const endOffer = offerUndo(toasts, translateLive('sessions.deleted'), () => {
      if (cancel() && wasActive) app.getState().open(id)
    })
  }

  function writeHidden(person: string, id: string, hidden: boolean): boolean {
    const entry = registry.get(id)
    const isTheirs = [needs.person(), entry?.me, registry.snapshot().me].every((one) => one === person)
    if (!isTheirs || entry?.meta.kind !== 'group') return false
    const isSaved = setSessionHidden(person, id, hidden)
    if (!isSaved) toasts.add({ title: translateLive('settings.not_saved') })
    return isSaved
  }

  /** Takes a shared conversation out of this person's list; they stay one of its people. */
  function hide(id: string, hidden: boolean) {
    const person = needs.person()
    const row = rowOf(id)
    if (!person || !row || row.agent || id === app.getState().homeId) return
    if (!writeHidden(person, id, hidden) || !hidden) return
    offerUndo(
      toasts,
      translateLive('routines.hidden', { name: row.title }),
      () => writeHidden(person, id, false),
      person,
    )
  }

  async function markRead(ids: string[]) {
    if (ids.length === 0) return
    mark(marks, 'marking', ids, true)
    const failed = await threads.markThreadsRead(api, ids)
    mark(marks, 'marking', failed, false)
    if (failed.length > 0) notDone()
    await reloadLists(needs)
    mark(marks, 'marking', ids, false)
  }

  async function stop(id: string) {
    if (await needs.stopTurn(id)) await reloadLists(needs)
    // The open conversation says why.
    else if (!isActive(id)) notDone()
  }

  async function makeRoom(id: string) {
    const place = needs.place()
    if (!(await threads.makeRoom(api, id))) notDone()
    // Whoever has gone elsewhere meanwhile isn't called back.
    else if (!isActive(id) && needs.place() === place) open(id)
  }

  return {
    open,
    rename,
    archiveSession,
    deleteSession,
    hide,
    markRead,
    stop,
    makeRoom,
    edit: (id: string | null) => marks.setState({ editing: id, confirming: null }),
    askDelete: (id: string | null) => marks.setState({ confirming: id, editing: null }),
    /** The answer tells that its menu has closed. */
    menuOpened(id: string) {
      marks.setState({ menu: id })
      return () => marks.setState(({ menu }) => ({ menu: menu === id ? null : menu }))
    },
  }
}
