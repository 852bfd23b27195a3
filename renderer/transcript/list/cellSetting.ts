/** What a cell's view needs beside the cell: what holds for all cells, and what follows from its place among them. */
import { useMemo, useState } from 'react'
import { effortFor } from '#renderer/foundation/engine/modelChoice.ts'
import { requestComposerFocus } from '#renderer/foundation/slots.ts'
import { useHost } from '#renderer/foundation/state/contexts.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import type { ThreadState, ToolRow } from '#renderer/foundation/thread/types.ts'
import { makeRoom } from '#renderer/foundation/threadActions/changes.ts'
import { turnOf } from '#renderer/transcript/cells/group.ts'
import type { TranscriptCell } from '#renderer/transcript/cells/kinds.ts'
import type { TranscriptModel } from '#renderer/transcript/cells/model.ts'
import type { MessagePlace } from '#renderer/transcript/messages/spoken.ts'
import type { TranscriptProps } from './types.ts'
import { type TurnFolds, useThreadField } from './useCellModel.ts'
import { useShallow } from 'zustand/react/shallow'

export interface CellSetting extends Omit<TranscriptProps, 'rows' | 'at' | 'stoppedAfter' | 'hidden' | 'apiRef'> {
  running: boolean
  toggleWork(turnId: string, open: boolean): void
  /** Asks the agent to go on, or has room made again where that came to nothing. Answers what went wrong. */
  carryOn(): Promise<string | null>
}

/** Plain values only, so that a cell is drawn anew when one of them is another, and not otherwise. */
export interface CellPlace extends MessagePlace {
  /** Of a reply. */
  turnId?: string | null
  latest?: boolean
  summarised?: boolean
  /** Of steps. An approval behind them waits: for this person, or for others. */
  asks?: 'me' | 'others' | null
  settled?: boolean
  workExpanded?: boolean
  /** Of the work line of a turn without a reply. */
  calls?: readonly ToolRow[] | undefined
  /** Of a failure or a stop: the conversation ends with it, and may go on from there. */
  mayCarryOn?: boolean
  /** Of a failure: it ends the newest turn, and the person was there when it came. */
  isNews?: boolean
}

export function useCellSetting(
  props: TranscriptProps,
  model: TranscriptModel,
  folds: TurnFolds,
  toggleWork: CellSetting['toggleWork'],
) {
  const { rows, at, stoppedAfter, hidden, apiRef, ...given } = props
  const { commands, threadId, shared, canAnswer } = given
  const entries = useThreadField('entries')
  const turns = useThreadField('turns')
  const running = useThreadField('activeTurnId') !== null
  const hydrated = useThreadField('hydrated')
  // The turn that was over already when the conversation was opened. What became of it is no news.
  const [oldTurn, noteOldTurn] = useState<string | null>()
  if (hydrated && oldTurn === undefined) noteOldTurn((!running && [...turns.keys()].at(-1)) || null)
  const unmadeRoom = useMemo(() => roomWantedLast(turns), [turns])
  const api = useHost(({ api }) => api)
  const person = useHost(({ state }) => state.account.person?.id ?? null)

  const carryOn = useMemo(
    () => async () => {
      if (threadId && unmadeRoom !== null) {
        return (await makeRoom(api, threadId, unmadeRoom)) ? null : translate('actions.not_done')
      }
      const effort = threadId ? effortFor(person, threadId) : null
      const { kind, message } = await commands.sendMessage(translate('action.continue'), effort)
      if (kind !== 'sent' && kind !== 'queued') return message ?? translate('outcome.not_sent')
      // As after any message one writes on: the button goes away, and letters outside of fields are commands.
      requestComposerFocus()
      return null
    },
    [api, commands, person, threadId, unmadeRoom],
  )
  const keep = useShallow((setting: CellSetting) => setting)
  const setting = keep({ ...given, running, toggleWork, carryOn })

  const { cells, order, finished } = model
  // biome-ignore lint/correctness/useExhaustiveDependencies: the calls of finished turns stay while a reply streams
  const silentTurns = useMemo(() => callsOfTurnsWithoutReply(model, entries), [order, finished])

  const { messageCells } = model
  const places = useMemo(() => new Map(messageCells.map(({ id }, at) => [id, at + 1])), [messageCells])
  const placeAmongMessages = ({ id }: TranscriptCell) => ({ place: places.get(id), count: places.size })

  function placeOf(index: number): CellPlace {
    const cell = cells[index]!
    switch (cell.kind) {
      case 'person':
      case 'agent_message':
        return placeAmongMessages(cell)
      case 'reply': {
        const turnId = turnOf(entries, cell)
        const summarised = model.summarised.has(turnId ?? '')
        return { turnId, latest: cell.id === model.lastReply, summarised, ...placeAmongMessages(cell) }
      }
      case 'tools': {
        const turnId = cell.rows[0]!.item.turn_id
        const next = cells[index + 1]
        const waiting = next?.kind === 'approval' && next.row.approval.state === 'waiting' ? next.row.approval : null
        return {
          asks: waiting && (canAnswer && waiting.answerable ? 'me' : 'others'),
          settled: finished.has(turnId) && !folds.held.has(turnId),
          workExpanded: folds.expanded.has(turnId),
        }
      }
      case 'work':
        return { calls: silentTurns.get(cell.turnId) }
      case 'retry':
      case 'provider': {
        const lastSaid = cells.findLastIndex((cell) => cell.kind === 'person' || cell.kind === 'reply' || hasRoom(cell))
        const isNewest = index > lastSaid
        const isNews = isNewest && oldTurn !== undefined && turnOf(entries, cell) !== oldTurn
        return { mayCarryOn: !shared && !running && isNewest, isNews }
      }
      case 'stopped':
        return { mayCarryOn: !shared && !cell.mine && index === cells.length - 1 }
      default:
        return {}
    }
  }
  return { setting, placeOf }
}

/** What was to be kept in mind when the last turn only made room, and didn't get there. */
function roomWantedLast(turns: ThreadState['turns']): string | null {
  const last = [...turns.values()].at(-1)
  return last && last.status !== 'completed' ? (last.told?.makes_room ?? null) : null
}

const hasRoom = (cell: TranscriptCell) =>
  cell.kind === 'tools' && cell.rows.some(({ item }) => item.kind === 'context_compaction')

/** Such a turn has no other place to say what it changed. */
function callsOfTurnsWithoutReply({ rows, finished }: TranscriptModel, entries: ThreadState['entries']) {
  const calls = new Map<string | null, ToolRow[]>()
  for (const turnId of finished.keys()) calls.set(turnId, [])
  for (const row of rows) {
    if (row.kind === 'tool') calls.get(row.item.turn_id)?.push(row)
    if (row.kind === 'reply') calls.delete(turnOf(entries, row))
  }
  return calls
}
