/** The way from a worker or a receipt to its conversation, which may have to be brought back first. */
import { type ReactNode, useState } from 'react'
import { resumeSavedSession } from '#renderer/foundation/fleet/client.ts'
import { useIsHere } from '#renderer/foundation/page/useIsHere.ts'
import { useApp, useHost } from '#renderer/foundation/state/contexts.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { Button } from '#renderer/kit/button/Buttons.tsx'

/** One conversation is brought back at a time. */
export function useWaysToSessions(onOpen: (threadId: string) => void) {
  const api = useHost(({ api }) => api)
  const folder = useHost(({ state }) => state.workspace)
  const waiting = useApp(({ waiting }) => waiting)
  const isHere = useIsHere()
  // The key of the worker or receipt whose session is being brought back, not the session's id, so
  // that only the pressed button shows the progress.
  const [busy, setBusy] = useState<string | null>(null)
  // Kept by the same key, so a failure stays with its own card while others are tried.
  const [problems, setProblems] = useState<Readonly<Record<string, string>>>({})

  async function resume(at: string, session: string) {
    if (busy !== null) return
    // Taken before the request and asked after it: if the result is no longer awaited by then, the
    // session is back but isn't opened.
    const isAwaited = waiting()
    setBusy(at)
    // Only this card's old problem goes; those of the others stay.
    setProblems(({ [at]: _, ...others }) => others)
    const result = await resumeSavedSession(api, folder, session)
    if (!isHere()) return
    setBusy(null)
    if (!result.ok) return setProblems((others) => ({ ...others, [at]: result.error }))
    if (isAwaited()) onOpen(result.data.threadId)
  }
  return { open: onOpen, resume, busy, problems }
}

export type WaysToSessions = ReturnType<typeof useWaysToSessions>

interface OpenSessionProps {
  ways: WaysToSessions
  /** Which worker or receipt it is. */
  at: string
  /**
   * Goes before savedSession: if there is a conversation it is opened directly, and nothing is
   * brought back.
   */
  thread: string | null
  savedSession: string | null
  data?: Readonly<Record<`data-${string}`, string>>
}

export function OpenSession({ ways, at, thread, savedSession, data }: OpenSessionProps): ReactNode {
  const isReady = useHost(({ state }) => state.engine.state === 'ready')
  // With neither there is nowhere to go. It also makes savedSession! below hold, for where the
  // thread is null the session can't be.
  if (thread === null && savedSession === null) return null
  // Opening an existing conversation works at any time. Only bringing one back waits for the
  // engine and for another that is under way.
  return (
    <Button
      {...data}
      variant="ghost"
      data-size="compact"
      loading={ways.busy === at}
      disabled={thread === null && (!isReady || ways.busy !== null)}
      focusableWhenDisabled
      onClick={() => (thread === null ? void ways.resume(at, savedSession!) : ways.open(thread))}
    >
      {translate('work.open_session')}
    </Button>
  )
}
