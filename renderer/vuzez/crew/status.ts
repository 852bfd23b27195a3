/*
 * Turns the mark on a conversation's row into the state of the specialist who is at home there. A
 * missing mark, no home and a home that isn't among the rows all come out as 'resting'.
 */
import type { RosterRow } from '#renderer/foundation/state/conversations/types.ts'
import type { VuzezMark } from '#renderer/foundation/thread/types.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'

const states = { live: 'running', lantern: 'needs-you', danger: 'blocked', ready: 'ready' } as const
export type CrewState = (typeof states)[VuzezMark] | 'resting'

export const stateOfMark = (mark: VuzezMark | null): CrewState => (mark ? states[mark] : 'resting')

/**
 * Leaves 'running', 'needs-you' and 'blocked': work that has begun and isn't finished.
 */
export const isLive = (state: CrewState): boolean => state !== 'ready' && state !== 'resting'

/** How a specialist is doing: by the conversation in which it is at home. */
export function homeStateOf(rows: readonly RosterRow[], home: string | null | undefined) {
  const row = home ? rows.find(({ id }) => id === home)?.row : undefined
  return { state: stateOfMark(row?.mark ?? null), word: row?.word || translate('state.resting') }
}
