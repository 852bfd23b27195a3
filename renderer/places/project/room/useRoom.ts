/*
 * Keeps the state of one room and gives its view the ways to change it. An effect loads the
 * timeline, and with a root the thread and its reply watch as well; hearts and watches then go
 * through `change`, which puts the platform's answer into that state. Loads and changes share one
 * `begin`, so whichever started last is the only one whose answer is taken. `isBusy` covers both
 * and holds back further changes until the answer is there.
 */
import { useCallback, useEffect, useState } from 'react'
import type { Account, PlatformRefusal, PlatformResult } from '#renderer/foundation/cloud/call.ts'
import { latest } from '#renderer/foundation/latest.ts'
import { useHost } from '#renderer/foundation/state/contexts.ts'
import {
  loadRoomThread,
  loadRoomTimeline,
  type ReplyWatch,
  type RoomThread,
  roomReplyWatch,
  setRoomHeart,
  type Workroom,
  type WorkroomMessage,
} from './client.ts'

interface Room {
  timeline: Workroom | null
  thread: RoomThread | null
  watch: ReplyWatch | null
  isBusy: boolean
  hasFailed: boolean
}

/**
 * Busy from the start, because the first load begins only in an effect after the first render. No
 * change can slip in before it.
 */
const nothing: Room = { timeline: null, thread: null, watch: null, isBusy: true, hasFailed: false }

export interface RoomProps {
  project: string
  account: Account
  /** It is read again with another one. */
  refreshes: number
  /** The thread that is read; null for the timeline. */
  root: string | null
  /** The person is no longer let in, or what they read is gone. Always the same function. */
  onShut(): void
}

/**
 * An answer that `meant` turns down carries status 200, so it is shown as a failure but doesn't
 * shut the room.
 */
const isShut = ({ status }: PlatformRefusal) => status === 401 || status === 403 || status === 404

/** What is seen of a room: its timeline or, with a root, one thread. One change is made at a time. */
export function useRoom({ account, project, root, refreshes, onShut }: RoomProps) {
  const api = useHost(({ api }) => api)
  const [room, setRoom] = useState(nothing)
  const [begin] = useState(latest)
  const { accountId, accountIncarnation } = account

  // Built on the account's two values, not on the object, since each new `load` makes the effect
  // read again.
  const load = useCallback(
    async (before: string | null = null) => {
      const isLatest = begin()
      const who = { accountId, accountIncarnation }
      // What is already there stays visible while it is read again.
      setRoom((room) => ({ ...room, isBusy: true }))
      // The timeline is read even for a thread, because the names of the people come with it.
      // Without a root the other two are null and no request is made for them.
      const [timeline, thread, watch] = await Promise.all([
        loadRoomTimeline(api, who, project, before),
        root === null ? null : loadRoomThread(api, who, project, root),
        root === null ? null : roomReplyWatch(api, who, project, root),
      ])
      if (!isLatest()) return
      if (!timeline.ok && isShut(timeline.refusal)) onShut()
      // A thread is kept only together with its timeline, and a watch only together with its
      // thread.
      const isRead = timeline.ok && thread?.ok === true
      // Replaces the whole state, so a part that failed this time doesn't keep its old value.
      // Skipped parts are null and don't count as failures; a failed watch alone sets `hasFailed`
      // but leaves the thread.
      setRoom({
        timeline: timeline.ok ? timeline.value : null,
        thread: isRead ? thread.value : null,
        watch: isRead && watch?.ok ? watch.value : null,
        isBusy: false,
        hasFailed: [timeline, thread, watch].some((answer) => answer?.ok === false),
      })
    },
    [api, accountId, accountIncarnation, project, root, onShut, begin],
  )
  // biome-ignore lint/correctness/useExhaustiveDependencies: another number is the reason to read again
  useEffect(() => {
    void load()
    return () => void begin()
  }, [load, begin, refreshes])

  /** Nothing more is shown to whoever isn't in the room any more. */
  async function change<Value>(
    ask: () => Promise<PlatformResult<Value>>,
    take: (room: Room, value: Value) => Room,
  ): Promise<void> {
    // A change asked for while something is running is dropped, not queued.
    if (room.isBusy) return
    // A load that starts meanwhile outdates this check. The change's answer is then ignored, and
    // the load's own result ends the busy state.
    const isLatest = begin()
    setRoom((now) => ({ ...now, isBusy: true }))
    const answer = await ask()
    if (!isLatest()) return
    const isOut = !answer.ok && isShut(answer.refusal)
    // Works on the state as it is now, not as it was before the wait. `take` receives the room
    // with the flags already settled, so it only has to put in the new value.
    setRoom((now) => {
      const after = { ...now, isBusy: false, hasFailed: !answer.ok, ...(isOut && { thread: null, watch: null }) }
      return answer.ok ? take(after, answer.value) : after
    })
    if (isOut) onShut()
  }

  return {
    ...room,
    load: (before?: string) => void load(before),
    setHeart: (id: string, present: boolean) =>
      change(() => setRoomHeart(api, account, project, id, present), withMessage),
    watchFor(actorId: string | null) {
      const { watch } = room
      if (root === null || !watch) return
      // The revision is that of the watch on screen, so the platform can tell which state the
      // change was based on. A null `actorId` clears the watch.
      const wanted = { actorId, expectedRevision: watch.revision }
      void change(
        () => roomReplyWatch(api, account, project, root, wanted),
        (now, watch) => ({ ...now, watch }),
      )
    },
  }
}

/**
 * Swaps the message in the thread by its id, whether it is the root or a reply. An id that isn't
 * there leaves the messages as they were.
 */
function withMessage(room: Room, message: WorkroomMessage): Room {
  if (!room.thread) return room
  const swap = (one: WorkroomMessage) => (one.id === message.id ? message : one)
  return { ...room, thread: { root: swap(room.thread.root), replies: room.thread.replies.map(swap) } }
}

export type RoomView = ReturnType<typeof useRoom>
