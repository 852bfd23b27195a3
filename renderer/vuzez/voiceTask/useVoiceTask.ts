/*
 * Joins two sources into one view of a conversation's task: the kept record and what the Engine
 * says of it. The record is read first and again whenever its mark changes; its trigger id and
 * brief then lead to a question to the Engine. That question is repeated when the routines version
 * changes or the Engine becomes ready. Each result is stored with the mark or trigger it belongs
 * to, so an answer for an earlier one is never shown for the present one.
 */
import { useEffect, useState } from 'react'
import { read } from '#core/records/open.ts'
import { readRecord } from '#renderer/foundation/kept/records.ts'
import { latest } from '#renderer/foundation/latest.ts'
import { useRoutinesVersion } from '#renderer/foundation/schedule/version.ts'
import { useHost } from '#renderer/foundation/state/contexts.ts'
import { onMarksChanged } from '#renderer/foundation/workspace/marks/marks.ts'
import { readProgress, type TaskProgress } from './engine.ts'
import { markOf, type TaskPlace, VoiceTask } from './task.ts'

export interface KnownTask {
  task: VoiceTask | null
  /** Null while nobody can say how it stands. */
  progress: TaskProgress | null
}

/** The same in all windows. */
export function useVoiceTask({ person, threadId }: TaskPlace): KnownTask {
  const task = useKeptTask(markOf({ person, threadId }))
  const api = useHost(({ api }) => api)
  const isReady = useHost(({ state }) => state.engine.state === 'ready')
  const version = useRoutinesVersion()
  const [known, setKnown] = useState<{ triggerId: string; progress: TaskProgress | null } | null>(null)
  const { triggerId = null, brief = '' } = task ?? {}

  // biome-ignore lint/correctness/useExhaustiveDependencies: another version is the reason to ask again
  useEffect(() => {
    // A task without a trigger id can't be looked up, so its progress stays null.
    if (triggerId === null || !isReady) return
    let isOver = false
    void readProgress(api, { threadId, triggerId, brief }).then((progress) => {
      if (!isOver) setKnown({ triggerId, progress })
    })
    return () => {
      // An answer that comes after the cleanup would otherwise overwrite that of a newer question.
      isOver = true
    }
  }, [api, isReady, threadId, triggerId, brief, version])

  // What was known is held back while the Engine isn't ready.
  return { task, progress: isReady && known?.triggerId === triggerId ? known.progress : null }
}

function useKeptTask(mark: string): VoiceTask | null {
  const [kept, setKept] = useState<{ mark: string; task: VoiceTask | null } | null>(null)
  useEffect(() => {
    const begin = latest()
    async function look() {
      const isLatest = begin()
      // A read that fails is treated like a record that holds null, so the hook doesn't throw.
      const found = await readRecord(mark).catch(() => null)
      if (isLatest()) setKept({ mark, task: read(VoiceTask, found) })
    }
    void look()
    const stop = onMarksChanged((keys) => {
      if (keys.includes(mark)) void look()
    })
    return () => {
      stop()
      // Begins a new round without reading, so that a read still under way is no longer the latest
      // and sets nothing.
      begin()
    }
  }, [mark])
  // Right after a change of conversation the state still holds the earlier one's task until the
  // new read is done.
  return kept?.mark === mark ? kept.task : null
}
