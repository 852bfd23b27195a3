import { useEffect } from 'react'
import { useApp } from '#renderer/foundation/state/contexts.ts'

/** For tests: opens a conversation as soon as the window knows of it. */
export function useOpened(id: string) {
  const open = useApp(({ open }) => open)
  const isListed = useApp(({ conversations }) => conversations.some((conversation) => conversation.id === id))
  useEffect(() => {
    if (isListed) open(id)
  }, [open, id, isListed])
}
