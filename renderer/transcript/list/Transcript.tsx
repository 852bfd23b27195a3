/**
 * The scrolling list of one conversation. It keeps the newest line in view while the agent writes, until the person
 * scrolls away. A screen reader can read it at any time, but it never speaks by itself.
 */
import {
  type FocusEvent,
  Fragment,
  type ReactNode,
  type RefObject,
  useEffect,
  useImperativeHandle,
  useLayoutEffect,
  useRef,
  useState,
} from 'react'
import { useStore } from 'zustand'
import { joinClasses } from '#renderer/foundation/page/joinClasses.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { useLocale } from '#renderer/foundation/texts/useLocale.tsx'
import { PluginSeat } from '#renderer/shell/slots.ts'
import { isMessageCell } from '#renderer/transcript/cells/model.ts'
import { copySelection, selectByKey } from '#renderer/transcript/copy/copy.ts'
import { TranscriptFindBar } from '#renderer/transcript/find/TranscriptFindBar.tsx'
import { SelectionQuote } from '#renderer/transcript/find/SelectionQuote.tsx'
import { TurnMinimap } from '#renderer/transcript/find/TurnMinimap.tsx'
import { useFind } from '#renderer/transcript/find/useFind.ts'
import { CellView } from './CellView.tsx'
import { useCellSetting } from './cellSetting.ts'
import { mayGoDown } from './follow.ts'
import { createFollower } from './follower.ts'
import { isEndKeyForTranscript, MESSAGE } from './keys.ts'
import { LiveLine } from './LiveLine.tsx'
import { useSoughtMessage } from './soughtMessage.ts'
import styles from './transcript.module.css'
import type { TranscriptProps } from './types.ts'
import { useArrivals } from './useArrivals.ts'
import { useCellList } from './useCellList.ts'
import { useCellModel, useThreadField, useTurnFolds } from './useCellModel.ts'
import { useMoves } from './useMoves.ts'
import { JumpPill, PinnedPrompt } from './WaysBack.tsx'

export type { TranscriptHandle, TranscriptProps } from './types.ts'

/** Nothing of one conversation is left for the next: no place, no fold, no scroll that is still under way. */
export const Transcript = (props: TranscriptProps): ReactNode => <CellList key={props.threadId} {...props} />

/**
 * React leaves out an attribute whose value is undefined. A set flag is thus present but empty,
 * and an unset one isn't in the page at all.
 */
const flag = (isSet: boolean) => (isSet ? '' : undefined)

/**
 * Scrolling is the follower's business, outside React; this component reads two booleans from it.
 * The folds shape the model, the model feeds the list, and the list with the follower feeds the
 * moves that the keys, the find bar, the minimap and the ways back all share.
 */
function CellList(props: TranscriptProps): ReactNode {
  useLocale()
  const root = useRef<HTMLDivElement>(null)
  const scroller = useRef<HTMLElement>(null)
  const column = useRef<HTMLDivElement>(null)

  const [follower] = useState(createFollower)
  // Both selectors give a boolean, so a scroll that changes only distances in the store doesn't
  // draw the list anew.
  const detached = useStore(follower.store, ({ following }) => !following)
  const offersWayDown = useStore(follower.store, mayGoDown)
  // Layout effects of one component run in the order they are declared. This one must stay above
  // the list's hook, so that the scroller is pinned to its bottom before the list reads where it
  // stands. The function that `attach` returns is the cleanup.
  useLayoutEffect(() => follower.attach(scroller.current!, column.current!), [follower])

  const activeTurnId = useThreadField('activeTurnId')
  const [folds, toggleWork] = useTurnFolds(activeTurnId, detached)
  // The folds must be known first, since the model is built with what is opened.
  const model = useCellModel(props, folds.opened)
  const { cells, latestPrompt } = model
  const hydrated = useThreadField('hydrated')
  const arrived = useArrivals(model, hydrated)
  const { setting, placeOf } = useCellSetting(props, model, folds, toggleWork)

  const { list, items, totalSize } = useCellList(model, scroller, follower)
  const { moves, markedId } = useMoves(model, { list, follower, scroller })
  const { focusApproval, focusQuestion, jumpToCell, toBottom } = moves
  // `follow` passes false where the End key and the pill pass true: a caller from outside gets no
  // smooth scroll.
  useImperativeHandle(props.apiRef, () => ({ focusApproval, focusQuestion, follow: () => toBottom(false) }), [
    focusApproval,
    focusQuestion,
    toBottom,
  ])
  useSoughtMessage(hydrated ? props.threadId : null, moves.focusMessage)
  useEndKey(detached, root, toBottom)
  useKeptFocus(root, scroller)

  // Tab stops at one message: the one that had the focus last, or the lowest. The focus on a button inside one doesn't
  // count: the stop would move behind whoever comes down with Tab.
  const [visitedId, visit] = useState<string | null>(null)
  // Only the drawn items are looked at, since a cell that isn't drawn can't take the focus. The
  // empty array makes `flatMap` drop what isn't a message.
  const messageIds = items.flatMap(({ index }) => (isMessageCell(cells[index]!) ? cells[index]!.id : []))
  // With messages a, b and c drawn, a visit to b keeps the stop at b. Once b is no longer drawn,
  // the stop falls to c, the lowest.
  const tabStop = messageIds.find((id) => id === visitedId) ?? messageIds.at(-1)
  // Takes the last message at or above the index. With messages at 2, 5 and 9, index 7 gives the
  // one at 5, and index 1 gives null, which puts the stop back on the lowest drawn message. This
  // relies on `messageCells` being in ascending order.
  const visitNear = (index: number) =>
    visit(model.messageCells.findLast((message) => message.index <= index)?.id ?? null)
  const find = useFind({ cells, root, scroller, jumpToCell, onLeave: visitNear })
  const hearFocus = ({ target }: FocusEvent) => target.matches(MESSAGE) && visit(target.getAttribute('data-message-id'))

  // The pinned prompt shows only while its own message isn't among the drawn cells, so the same
  // text doesn't stand there twice. The pill is mounted anew each time the person leaves the
  // bottom, and its count of unread cells starts from that moment.
  return (
    <div ref={root} className={styles.transcript}>
      <TranscriptFindBar find={find} />
      <section
        ref={scroller}
        // biome-ignore lint/a11y/noNoninteractiveTabindex: it scrolls by keyboard
        tabIndex={0}
        aria-label={translate('transcript.label')}
        className={joinClasses('scroll', styles.scroller)}
        data-ocean-channel=""
        data-following={flag(!detached)}
        onFocus={hearFocus}
        onKeyDown={({ nativeEvent }) => {
          // The follower has a native keydown listener on this same element. It runs before this
          // handler, because React hears events at its root, further up.
          moves.hearMessageKey(nativeEvent)
          selectByKey(nativeEvent, column.current!)
        }}
        onCopy={({ nativeEvent }) => copySelection(nativeEvent, column.current!, cells)}
      >
        <div ref={column} className={styles.column}>
          {items.map(({ index, start }, at) => {
            // The items needn't be neighbours, as a selection or the focus can keep distant cells
            // drawn. If one ends at 400 px and the next starts at 1000, a gap of 600 px stands
            // between them, and the scroll height stays right. Before the first item the end
            // counts as 0.
            const cell = cells[index]!
            return (
              <Fragment key={cell.id}>
                <Gap height={start - (items[at - 1]?.end ?? 0)} />
                <div
                  ref={list.measureElement}
                  className={styles.cell}
                  data-index={index}
                  data-cell-id={cell.id}
                  data-kind={cell.kind}
                  data-after={cells[index - 1]?.kind}
                  data-thought={flag(cell.kind === 'thinking' || (cell.kind === 'reply' && cell.thought !== null))}
                  data-find-match={flag(find.marked.has(cell.id))}
                  data-find-active={flag(find.active?.cellId === cell.id)}
                  data-minimap-target={flag(markedId === cell.id)}
                >
                  <CellView
                    cell={cell}
                    setting={setting}
                    tabbable={cell.id === tabStop}
                    arrived={arrived.has(cell.id)}
                    following={cell.kind === 'thinking' && !detached}
                    {...placeOf(index)}
                  />
                </div>
              </Fragment>
            )
          })}
          <Gap height={totalSize - (items.at(-1)?.end ?? 0)} />
          <div className={styles.footer}>
            <LiveLine />
            <PluginSeat slot="conversation.chat.node" />
          </div>
        </div>
      </section>
      <TurnMinimap
        model={model}
        at={items[items.length >> 1]?.index ?? cells.length - 1}
        following={!detached}
        jumpToCell={jumpToCell}
      />
      {detached && latestPrompt && !messageIds.includes(latestPrompt.id) && (
        <PinnedPrompt
          text={latestPrompt.row.text}
          findOpen={find.open}
          onJump={() => jumpToCell(model.order.lastIndexOf(latestPrompt.id))}
        />
      )}
      {offersWayDown && cells.length > 0 && (
        <JumpPill {...{ model, isMine: props.isMine }} live={activeTurnId !== null} onJump={() => toBottom(true)} />
      )}
      <SelectionQuote root={root} scroller={scroller} />
    </div>
  )
}

/** Stands for the cells that aren't drawn. */
const Gap = ({ height }: { height: number }) => (height > 0 ? <div className={styles.gap} style={{ height }} /> : null)

/** Much here goes away by itself: the ways back, a thought once its reply begins. The focus then stays in the transcript. */
function useKeptFocus(root: RefObject<HTMLElement | null>, scroller: RefObject<HTMLElement | null>) {
  // Read while rendering, when the old elements are still in the page. After the commit it would
  // be too late: the browser moves the focus to the body when the focused element is removed.
  const wasInside = root.current?.contains(document.activeElement)
  // Without a dependency list it runs after every render, each time with the answer that this
  // render has just read.
  useLayoutEffect(() => {
    // A focus that has gone to another element on purpose isn't the body and is left alone.
    // Without `preventScroll` the browser might move the transcript.
    if (wasInside && document.activeElement === document.body) scroller.current?.focus({ preventScroll: true })
  })
}

/**
 * Listens on the window, so the End key works from outside the scroller too. The follower's own
 * listener hears only keys pressed inside it.
 */
function useEndKey(detached: boolean, root: RefObject<HTMLElement | null>, toBottom: (smooth: boolean) => void) {
  useEffect(() => {
    // While the transcript follows there is nowhere to go, so no listener is set and the key keeps
    // its usual meaning elsewhere.
    if (!detached) return
    function hear(event: KeyboardEvent) {
      // Settings, a place or the full view lie over it.
      if (!isEndKeyForTranscript(event) || root.current?.closest('[inert]')) return
      event.preventDefault()
      toBottom(true)
    }
    addEventListener('keydown', hear)
    return () => removeEventListener('keydown', hear)
  }, [detached, root, toBottom])
}
