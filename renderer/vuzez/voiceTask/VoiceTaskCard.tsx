import type { ReactNode } from 'react'
import { useHost } from '#renderer/foundation/state/contexts.ts'
import { TaskLine } from './TaskLine.tsx'
import { useVoiceTask } from './useVoiceTask.ts'

/** Above the conversation that it was given for, also after a restart. */
export function VoiceTaskCard({ threadId }: { threadId: string }): ReactNode {
  const person = useHost(({ state }) => state.account.person?.id ?? null)
  const place = { person, threadId }
  const { task, progress } = useVoiceTask(place)
  return task && <TaskLine key={task.key} {...{ place, task, progress }} />
}
