/** The message to which somebody leads from elsewhere. Its conversation may have to be opened first, and be read. */
import { useEffect } from 'react'
import { createStore } from 'zustand/vanilla'
import { hookOf } from '#renderer/shell/stores/hook.ts'

interface SoughtMessage {
  thread: string
  id: string
}

const Sought = createStore(() => ({ message: null as SoughtMessage | null }))
const useSought = hookOf(Sought)

/** For who opens the conversation as well. */
export const seekMessage = (thread: string, id: string): void => Sought.setState({ message: { thread, id } })

/** `thread`: null until it has been read. What isn't in there then is sought no longer. */
export function useSoughtMessage(thread: string | null, focusMessage: (id: string) => void): void {
  const message = useSought(({ message }) => message)
  useEffect(() => {
    if (message === null || message.thread !== thread) return
    Sought.setState({ message: null })
    focusMessage(message.id)
  }, [message, thread, focusMessage])
}
