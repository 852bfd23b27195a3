/** What the window tells of work that runs by itself: that it couldn't run, and how much of it there is. */
import { useEffect, useRef } from 'react'
import type { MissedRun } from '#core/engine/automations.ts'
import { notifyDesktop, settleNotice } from '#renderer/foundation/notices/desktop.ts'
import {
  isUnderWay,
  type RoutinesSnapshot,
  useRoutinesReading,
  useRoutinesSnapshot,
} from '#renderer/foundation/schedule/snapshot.ts'
import { isFilled } from '#renderer/foundation/slots.ts'
import { useApp, useHost } from '#renderer/foundation/state/contexts.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { translateLive } from '#renderer/foundation/texts/useLocale.tsx'
import { type ToastManager, type ToastNotice, useToastManager } from '#renderer/kit/toast/toastManager.ts'
import { RoutinesSlot } from '#renderer/shell/slots.ts'
import { getRoutinesOverlay, openRoutines, useRoutinesOverlay } from '#renderer/shell/stores/routines.ts'

/**
 * Mounting this once starts everything below. The hooks hand nothing to each other: each reads the
 * shared snapshot for itself.
 */
export function useRoutineNotices(): void {
  useRoutinesReading()
  useNewConversations()
  useMissedNotices()
  useActiveCount()
}

/** A run may have begun a conversation, and nobody here knows of it yet. */
function useNewConversations() {
  const refresh = useApp(({ refresh }) => refresh)
  // A string is compared by its content, so a new snapshot with the same threads, statuses and
  // needs doesn't wake the effect below.
  const runs = useRoutinesSnapshot(({ snapshot: { available, routines, checkIns, tasks } }) => {
    // A check-in has a `status` of its own, which `activeCount` reads. Here the status of its task
    // takes that place, so that all three sources can be read alike.
    const sent = checkIns.map((one) => ({ ...one, status: one.task_status }))
    const all = [...routines.flatMap(({ run }) => run ?? []), ...tasks, ...sent]
    return available && JSON.stringify(all.map((one) => [one.thread_id, one.status, one.needs_person]))
  })
  const known = useRef(runs)
  useEffect(() => {
    // While the snapshot isn't available this is falsy, and what was known is kept: when the same
    // runs come back, nothing is refreshed.
    if (!runs || runs === known.current) return
    // The first list is only remembered. Just a change from one known list to another asks for a
    // refresh.
    if (known.current) void refresh()
    known.current = runs
  }, [runs, refresh])
}

/**
 * The due time is part of the key, so the same automation missing a later run counts as a new
 * notice.
 */
const keyOf = ({ automation_id, owed }: MissedRun) => `missed:${automation_id}:${owed?.due_at}`

const nameOf = ({ name }: MissedRun) => name || translate('routines.untitled')

function useMissedNotices() {
  const toasts = useToastManager()
  const isKnown = useRoutinesSnapshot(({ snapshot }) => snapshot.available === true)
  const missed = useRoutinesSnapshot(({ snapshot }) => snapshot.missed)
  const isShown = useRoutinesOverlay(({ open }) => open)
  // The keys that were missed when the effect last ran, against which the next list is compared.
  const told = useRef<ReadonlySet<string>>(new Set())

  useEffect(() => {
    // Leaving before `told` is touched matters: an empty list from an unread snapshot would
    // otherwise settle notices that still hold.
    if (!isKnown || !isFilled(RoutinesSlot)) return
    const before = told.current
    told.current = new Set(missed.map(keyOf))
    // With A and B told before and B and C missed now, A is settled, C is notified below, and B is
    // left alone.
    for (const key of before) if (!told.current.has(key)) settleNotice(key)
    const fresh = missed.filter((run) => !before.has(keyOf(run)))
    for (const run of fresh) {
      notifyDesktop({
        ...{ kind: 'needs_you', key: keyOf(run), title: nameOf(run), body: translate('routines.missed_notice') },
        place: 'place:automations',
      })
    }
    // The person may have settled them on the page, or in another window.
    if (missed.length === 0 || getRoutinesOverlay().open) toasts.close(toastId)
    else if (fresh.length > 0) toasts.add(missedToast(toasts, missed))
    else toasts.update(toastId, missedToast(toasts, missed))
  }, [isKnown, missed, toasts])
  // The page has them too.
  useEffect(() => {
    // The cleanup closes the toast as well, so it doesn't outlive this hook.
    if (isShown) toasts.close(toastId)
    return () => toasts.close(toastId)
  }, [isShown, toasts])
}

/**
 * One id for all missed runs together, so that adding, updating and closing mean the same toast
 * however many there are.
 */
const toastId = 'missed-runs'

/**
 * A single run is called by its name. From two on only their number is told, so three runs give
 * `n: 3`.
 */
const missedToast = (toasts: ToastManager, missed: readonly MissedRun[]): ToastNotice => ({
  id: toastId,
  title:
    missed.length === 1
      ? translateLive('routines.missed_toast_one', { name: nameOf(missed[0]!) })
      : translateLive('routines.missed_toast_many', { n: missed.length }),
  description: translateLive('routines.missed_notice'),
  timeout: 0,
  actionProps: {
    children: translateLive('routines.missed_review'),
    onClick() {
      toasts.close(toastId)
      openRoutines('routines')
    },
  },
})

/** While there is any, the host doesn't end with the last window. */
export const activeCount = ({ routines, checkIns }: RoutinesSnapshot): number =>
  routines.filter(({ status, run }) => status === 'active' || isUnderWay(run?.status)).length +
  checkIns.filter(({ status }) => status === 'pending').length

function useActiveCount() {
  const api = useHost(({ api }) => api)
  // Null means that nothing has been read yet, and is not reported. Zero is reported, since the
  // host must learn that nothing is active any more.
  const count = useRoutinesSnapshot(({ snapshot }) => (snapshot.available === null ? null : activeCount(snapshot)))
  useEffect(() => {
    // At most 1000 is sent, so 1200 becomes 1000. A host without this method is passed over, and a
    // failed call is ignored.
    if (count !== null) void api.setActiveAutomations?.(Math.min(1000, count)).catch(() => {})
  }, [api, count])
}
