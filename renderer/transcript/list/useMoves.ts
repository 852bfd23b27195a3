/** Moves that are asked for: to a cell, to a card that waits, from one message to the next, to the bottom. */
import { type RefObject, useEffect, useLayoutEffect, useMemo, useRef, useState } from 'react'
import { prefersReducedMotion } from '#renderer/kit/styled/motion.ts'
import type { TranscriptCell } from '#renderer/transcript/cells/kinds.ts'
import type { TranscriptModel } from '#renderer/transcript/cells/model.ts'
import type { Follower } from './follower.ts'
import { isBareKey, MESSAGE, messageAfterKey } from './keys.ts'
import type { JumpOptions } from './types.ts'
import type { CellList } from './useCellList.ts'

const markedMs = 1200
/** A card takes a while to be drawn, and to be ready. */
const focusTries = 31

interface Parts {
  list: CellList
  follower: Follower
  scroller: RefObject<HTMLElement | null>
}

/**
 * The ref is rewritten after each commit, so moves that were created once look up indexes in the
 * cells as they are drawn now. Without it, a handler made for an earlier model would scroll to the
 * wrong cell.
 */
export function useMoves(model: TranscriptModel, { list, follower, scroller }: Parts) {
  const shown = useRef(model)
  useLayoutEffect(() => {
    shown.current = model
  })
  const [markedId, mark] = useState<string | null>(null)
  const moves = useMemo(() => createMoves({ list, follower, scroller }, shown, mark), [list, follower, scroller])
  // Runs at unmount, and also when a new list, follower or scroller gives new moves, so that no
  // pending frame or timer acts for the old ones.
  useEffect(() => moves.stop, [moves])
  return { moves, markedId }
}

function createMoves(
  { list, follower, scroller }: Parts,
  model: RefObject<TranscriptModel>,
  mark: (cellId: string | null) => void,
) {
  /** Whatever is still to come of one move gives way to the next. */
  let frame = 0
  let markTimer: ReturnType<typeof setTimeout> | undefined
  // One handle is shared by the moves. A step that plans another replaces it, so cancelling the
  // frame ends the rest of that chain.
  const nextFrame = (run: () => void) => void (frame = requestAnimationFrame(run))
  const isDetached = () => !follower.store.getState().following

  function toBottom(smooth: boolean) {
    cancelAnimationFrame(frame)
    list.cancelScroll()
    follower.follow(smooth)
  }

  function toCell(index: number, align: 'center' | 'start' | 'auto') {
    // A pending second scroll or focus attempt of an earlier move would otherwise pull the view
    // away from this cell.
    cancelAnimationFrame(frame)
    follower.leave()
    list.scrollToIndex(index, { align })
  }

  /** What is taller than the view is read from its beginning. */
  const isTall = (index: number) => (list.measurementsCache[index]?.size ?? 0) > (scroller.current?.clientHeight ?? 0)

  // Looks at once and then once a frame: 31 tries span 30 frames, after which it gives up
  // silently. The scroll position was chosen before, so the focus must not change it.
  function focusOnceThere(selector: string, triesLeft = focusTries) {
    const element = scroller.current?.querySelector<HTMLElement>(selector)
    if (element) element.focus({ preventScroll: true })
    else if (triesLeft > 1) nextFrame(() => focusOnceThere(selector, triesLeft - 1))
  }

  function focusCard(isIt: (cell: TranscriptCell) => boolean, selector: string) {
    // When several cells match, the last one is taken.
    const index = model.current.cells.findLastIndex(isIt)
    if (index < 0) return
    toCell(index, isTall(index) ? 'start' : 'center')
    focusOnceThere(selector)
  }

  function jumpToCell(index: number, { highlight = false, smooth = false, inside = false }: JumpOptions = {}) {
    const { cells } = model.current
    const cell = cells[index]
    if (!cell) return
    // The old timer is cleared so that a second mark gets its full time: marked at 0 and again at
    // 1000 ms, the cell stays marked until 2200, not 1200.
    if (highlight) {
      mark(cell.id)
      clearTimeout(markTimer)
      markTimer = setTimeout(() => mark(null), markedMs)
    }
    // The last cell is reached by going to the bottom, smoothly whatever the options say, unless
    // the caller is after something inside it.
    if (index === cells.length - 1 && !inside) return toBottom(true)
    toCell(index, 'center')
    if (inside) return
    // By then the cells around it are measured.
    const behavior = smooth && !prefersReducedMotion() ? 'smooth' : 'auto'
    // The second scroll corrects the first, but not once the view follows the bottom again.
    nextFrame(() => nextFrame(() => isDetached() && list.scrollToIndex(index, { align: 'center', behavior })))
  }

  function hearMessageKey(event: KeyboardEvent) {
    const { target, key } = event
    // The message itself must have the key press: keys pressed on a button or link within it are
    // left alone.
    if (!(target instanceof HTMLElement) || !target.matches(MESSAGE) || !isBareKey(event)) return
    const messages = model.current.messageCells
    const from = messages.findIndex(({ id }) => id === target.dataset.messageId)
    const to = from < 0 ? null : messageAfterKey(key, from, messages.length)
    // Staying on the same message is no move, with one exception: End on the last message still
    // goes to the bottom when the view is detached from it.
    if (to === null || (to === from && !(key === 'End' && isDetached()))) return

    event.preventDefault()
    const { id, index } = messages[to]!
    if (key === 'End') toBottom(true)
    else toCell(index, isTall(index) ? 'start' : 'auto')
    focusOnceThere(`article[data-message-id="${CSS.escape(id)}"]`)
  }

  return {
    toBottom,
    jumpToCell,
    hearMessageKey,
    focusApproval(id: string) {
      // The band shows that one, and its cell is empty.
      if (id === model.current.bandApprovalId) return
      // A card that is drawn but not ready does not match, so the focus attempts go on until it
      // is.
      const card = `[data-approval="${CSS.escape(id)}"][data-approval-ready="true"]`
      focusCard((cell) => cell.kind === 'approval' && cell.row.approval.id === id, card)
    },
    focusMessage(id: string) {
      // A conversation that has just been opened gives the focus to its composer first.
      nextFrame(() => focusCard((cell) => cell.id === id, `article[data-message-id="${CSS.escape(id)}"]`))
    },
    focusQuestion(anchor: string, skips = false) {
      const card = `[data-question="${CSS.escape(anchor)}"]`
      const isIt = (cell: TranscriptCell) => cell.kind === 'question' && cell.anchor === anchor
      // With skips, the focus goes to the skip control within the card instead of the card.
      focusCard(isIt, skips ? `${card} [data-next] [data-skip]` : card)
    },
    stop() {
      cancelAnimationFrame(frame)
      clearTimeout(markTimer)
    },
  }
}
