/** Stopping the running turn, and remembering that it was this person who did. */
import { useEffect, useState } from 'react'
import { changePrefList, followPref, readPrefList } from '#renderer/foundation/kept/prefs.ts'
import { pause } from '#renderer/foundation/kept/queues.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import type { CommandOutcome, ThreadState } from '#renderer/foundation/thread/types.ts'
import type { OutboxParts } from './types.ts'

const remembered = 50

/** The turns that the person stopped, in whichever window, oldest first. */
export const readStoppedTurns = (): readonly string[] => readPrefList('stopped')

export function useStoppedTurns(): readonly string[] {
  const [turns, setTurns] = useState(readStoppedTurns)
  useEffect(() => followPref('stopped', () => setTurns(readStoppedTurns())), [])
  return turns
}

const noteStopped = (turn: string) =>
  changePrefList('stopped', (turns) => [...turns.filter((other) => other !== turn), turn].slice(-remembered))

export function createStop({ session, status, queue }: OutboxParts) {
  /** The last turn of which it is known here that it was asked to stop. */
  let asked: string | null = null

  /** `prepare` runs once it is sure that a request leaves. */
  async function interrupt(prepare?: () => void): Promise<CommandOutcome> {
    const turn = session.store.getState().activeTurnId
    if (turn === null) return { kind: 'no_turn', message: null }
    if (status.getState().stoppingTurn === turn) return { kind: 'interrupting', message: null }

    asked = turn
    status.setState({ stoppingTurn: turn, stopFailure: null })
    let outcome: CommandOutcome
    try {
      prepare?.()
      outcome = await session.commands.interrupt()
    } catch {
      outcome = { kind: 'not_available', message: translate('actions.not_done') }
    }
    if (outcome.kind === 'interrupting') noteStopped(turn)
    if (outcome.message) status.setState({ stopFailure: { turn, message: outcome.message } })
    if (status.getState().stoppingTurn === turn) status.setState({ stoppingTurn: null })
    return outcome
  }

  /** Whoever else stops a turn, in another window or program: nothing that waits behind it is sent then either. */
  function hear({ stoppingTurnId }: ThreadState) {
    if (stoppingTurnId === null || stoppingTurnId === asked) return
    asked = stoppingTurnId
    pause(queue)
  }

  return { interrupt, hear }
}
