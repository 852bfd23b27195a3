/**
 * While agents work in a shared conversation, its page reads the computer now and then. So it learns soon when the people
 * of the conversation have changed.
 */
import { type Clock, pause } from '#core/clock.ts'
import type { HostApi } from '#core/bridge/hostApi.ts'
import { codeOf } from '#renderer/foundation/failure/failure.ts'
import { computerOperationRequest } from '#renderer/foundation/thread/commands/computerRequest.ts'
import type { ThreadState, ThreadStore } from '#renderer/foundation/thread/types.ts'

const everyMs = 5000
const firstAfterMs = 1500

/** When which conversation was read last. All streams of a page share one, so that together they read once. */
export type ComputerReads = Map<string, number>

export const isThreadBusy = ({ activeTurnId, queue, agents }: ThreadState) =>
  activeTurnId !== null || queue.length > 0 || [...agents.values()].some((agent) => agent.spawned && !agent.completed)

export interface BusyReadNeeds {
  host: Pick<HostApi, 'request'>
  clock: Clock
  store: ThreadStore
  reads: ComputerReads
  reload(): Promise<void>
}

/** Answers the function that ends it. */
export function followBusyThread({ host, clock, store, reads, reload }: BusyReadNeeds) {
  let isFollowed = true
  let isRunning = false
  const id = store.getState().conversationId ?? ''
  const sinceLast = () => clock.elapsed() - (reads.get(id) ?? Number.NEGATIVE_INFINITY)

  async function busyComputerRead() {
    while (isFollowed && isThreadBusy(store.getState())) {
      await pause(clock, Math.max(firstAfterMs, everyMs - sinceLast()))
      if (!isFollowed || store.getState().connection.state !== 'live') return
      if (sinceLast() < everyMs) continue
      for (const [other, at] of reads) if (clock.elapsed() - at >= everyMs) reads.delete(other)
      reads.set(id, clock.elapsed())
      const request = computerOperationRequest(store.getState(), { kind: 'read', request: {} })
      const answer = await host.request(request).catch(() => null)
      const isStale = answer?.status === 409 || answer?.status === 428
      if (isFollowed && isStale && codeOf(answer)?.startsWith('membership_revision_')) return void reload()
    }
  }

  const off = store.subscribe((state) => {
    if (isRunning || !isThreadBusy(state)) return
    isRunning = true
    void busyComputerRead().finally(() => {
      isRunning = false
    })
  })
  return () => {
    isFollowed = false
    off()
  }
}
