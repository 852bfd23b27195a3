/** Stopping an agent: once, from wherever it is asked for. */
import { useStore } from 'zustand'
import { createStore } from 'zustand/vanilla'
import type { CommandOutcome, ThreadCommands } from '#renderer/foundation/thread/types.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { pageToasts } from '#renderer/kit/toast/toastManager.ts'

type Stopping = Pick<ThreadCommands, 'stopRun'>

/** By conversation, and there by agent. */
const underWay = new WeakMap<Stopping, Map<string, Promise<CommandOutcome>>>()
/**
 * React can't see changes inside the maps. This counter holds no facts of its own; raising it
 * makes subscribers look again.
 */
const changes = createStore(() => ({ count: 0 }))
const noteChange = () => changes.setState(({ count }) => ({ count: count + 1 }))

/**
 * A second call for the same key gets the promise of the first, and `stopRun` isn't called again.
 * The entry goes when the stop settles, even by rejection, so a later call can try anew.
 */
export function stopAgentRunOnce(commands: Stopping, key: string): Promise<CommandOutcome> {
  const stops = underWay.get(commands) ?? new Map<string, Promise<CommandOutcome>>()
  underWay.set(commands, stops)
  const known = stops.get(key)
  if (known) return known
  const stop = commands.stopRun(key).finally(() => {
    stops.delete(key)
    noteChange()
  })
  // `finally` runs its callback later, even for a settled promise, so the entry is set before it
  // can be deleted.
  stops.set(key, stop)
  noteChange()
  return stop
}

export const useAgentStopPending = (commands: Stopping, key: string): boolean =>
  useStore(changes, () => underWay.get(commands)?.has(key) ?? false)

/** For whoever has no place of their own to say that it didn't work. */
export function reportStopOutcome({ kind, message, retry }: CommandOutcome): void {
  if (kind === 'stopped' || kind === 'stopping' || !message) return
  const actionProps = retry && {
    children: translate('action.try_again'),
    // The outcome of the retry comes back through here, so a second failure is told as well.
    onClick: () => void retry().then(reportStopOutcome),
  }
  pageToasts.add({ title: message, ...(actionProps && { actionProps }) })
}
