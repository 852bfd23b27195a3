/*
 * Gives a component the answer to a provenance question, looked up in an effect from the host, the
 * two folders and the question, and kept beside its question.
 */
import { useEffect, useMemo, useState } from 'react'
import { useApp, useHost } from '#renderer/foundation/state/contexts.ts'
import { useThreadFolder } from '#renderer/foundation/state/useThreadFolder.ts'
import { type Answer, answerTo } from './answer.ts'
import type { Question } from './asked.ts'
import type { Place } from './reading.ts'

/** Null while it is being looked up. `question` must stay the same record while it is the same question. */
export function useProvenance(question: Question): Answer | null {
  const api = useHost(({ api }) => api)
  const windowFolder = useHost(({ state }) => state.workspace)
  const threadFolder = useThreadFolder()
  const first = useApp(({ readThread }) => readThread)
  // Memoized because the effect depends on it: a new object on each render would start the lookup
  // again after every answer.
  const place = useMemo<Place>(
    () => ({ folders: [threadFolder, windowFolder].filter((folder) => folder !== null), first }),
    [threadFolder, windowFolder, first],
  )
  const [found, setFound] = useState<{ question: Question; answer: Answer } | null>(null)
  useEffect(() => {
    let isOver = false
    void answerTo(api, place, question).then((answer) => isOver || setFound({ question, answer }))
    return () => {
      isOver = true
    }
  }, [api, place, question])
  // Compared by identity, so an old answer is hidden from the very render in which the question
  // changes.
  return found?.question === question ? found.answer : null
}
