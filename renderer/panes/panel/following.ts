/** The panel shows what the agent works on, for as long as the person wants that. */
import { useEffect, useEffectEvent, useLayoutEffect, useRef, useState } from 'react'
import type { EngineItem } from '#core/engine/conversation.ts'
import { HOST_CAN, isPaneAvailable, layoutAllows } from '#renderer/foundation/page/host.ts'
import { workspaceRelativePath } from '#renderer/foundation/page/workspaceRelativePath.ts'
import {
  useActivePane,
  useApp,
  useBrowserMode,
  useLayout,
  useOpenPane,
  useReviewTarget,
} from '#renderer/foundation/state/contexts.ts'
import { useConversationPart } from '#renderer/foundation/state/useConversation.ts'
import { useThreadFolder } from '#renderer/foundation/state/useThreadFolder.ts'
import { itemPath, itemToolInput, toolCategory } from '#renderer/foundation/thread/tools.ts'
import type { ThreadState, ToolEntry } from '#renderer/foundation/thread/types.ts'
import { openFileInEditor, openWorkPane, useWorkPane, WorkPaneStore } from '#renderer/shell/stores/workPane.ts'
import { allowOpening, showWhenHandsAreFree } from './handsFree.ts'
import { useEditorScope } from './useEditorScope.ts'

/** What the agent has begun last in the running turn. Most calls have ended before anybody could see them under way. */
export function newestCall({ activeTurnId, entries: { all } }: ThreadState): ToolEntry | null {
  // Walks back from the end; without a running turn the loop doesn't start, and the result is
  // null.
  for (let at = all.length - 1; activeTurnId !== null && at >= 0; at--) {
    const entry = all[at]!
    // An entry of another turn ends the search, while one that names no turn is passed over. With
    // a running and then a queued call in the active turn, the queued one is skipped and the
    // running one returned.
    if ('turnId' in entry && entry.turnId && entry.turnId !== activeTurnId) return null
    if (entry.kind === 'tool' && entry.item.status !== 'queued') return entry
  }
  return null
}

/** Where such work shows; null where it doesn't, or that pane isn't there. */
export function paneOfWork(item: EngineItem, path: string | null): 'review' | 'editor' | 'terminal' | 'browser' | null {
  const category = toolCategory(item)
  // The person has their own screen before them.
  if (category === 'screen' && itemToolInput(item)?.screen === 'person') return null
  if (category === 'read') {
    // Reading needs a path, because the editor is opened at a file. Callers rely on this: 'editor'
    // is never returned with a null path.
    return path !== null && HOST_CAN.files && layoutAllows('editor') && isPaneAvailable('editor') ? 'editor' : null
  }
  const pane =
    category === 'write'
      ? 'review'
      : category === 'run'
        ? 'terminal'
        : category === 'browse' || category === 'screen'
          ? 'browser'
          : null
  return pane && isPaneAvailable(pane) ? pane : null
}

export function useFollowing(): void {
  const following = useWorkPane(({ followAgent }) => followAgent)
  const isHome = useApp(({ activeId, homeId }) => activeId === null || activeId === homeId)
  const isOn = following && !isHome
  // While following is off this is null, so new calls cause no effect below.
  const call = useConversationPart(({ state }) => (isOn ? newestCall(state) : null))
  const show = useShowWork()
  useAllowedOpening()
  const last = useRef<string | null>(null)
  const follow = useEffectEvent(({ id, item }: ToolEntry) => {
    // An entry can come again as a new object when its status changes, so it is known by its id.
    // Each call is shown at most once in a row, and one that had failed when first seen isn't
    // shown later either.
    if (last.current === id) return
    last.current = id
    if (item.status !== 'failed') show(item)
  })
  useEffect(() => {
    if (call) follow(call)
  }, [call])
}

function useShowWork() {
  const folder = useThreadFolder()
  const scope = useEditorScope()
  const openPane = useOpenPane()
  const [, setPane] = useActivePane()
  const [, setBrowserMode] = useBrowserMode()
  const { set: setTarget } = useReviewTarget()
  const isShared = useConversationPart(({ meta }) => meta.conversationId !== null) ?? false
  const shownScope = useLatest(scope)

  return (item: EngineItem) => {
    // Worked out at once, as the item and folder are now; only the showing may wait.
    const path = workspaceRelativePath(itemPath(item), folder)
    const pane = paneOfWork(item, path)
    if (!pane) return
    showWhenHandsAreFree((mayOpen) => {
      // Time may have passed since the call, so both are asked afresh: the scope through the ref,
      // following straight from the store. The values of the render would be out of date.
      if (shownScope.current !== scope || !WorkPaneStore.getState().followAgent) return
      // Where the panel may not be opened, just the active pane is set.
      const switcher = mayOpen ? openPane : setPane
      if (pane === 'editor') return openFileInEditor(switcher, path!, scope, null, false)
      if (pane === 'review' && path !== null && !isShared) setTarget({ path })
      // Only work on a screen changes the mode, and before the pane is opened; plain browsing
      // leaves it as it is.
      if (toolCategory(item) === 'screen') setBrowserMode('vuzez')
      openWorkPane(switcher, pane)
    })
  }
}

/** For what runs after a wait. */
function useLatest<Value>(value: Value) {
  // Written after the render is committed, so a callback that runs later reads what is on screen.
  const latest = useRef(value)
  useLayoutEffect(() => {
    latest.current = value
  })
  return latest
}

/** Not over the conversation in a narrow window, and not again in a turn in which the person has closed it. */
function useAllowedOpening() {
  const turn = useConversationPart(({ state }) => state.activeTurnId)
  const isWide = useLayout(({ wide }) => wide)
  const isClosed = useLayout(({ wide, rightOpen, rightParked }) => wide && !rightOpen && !rightParked)
  const [closed, setClosed] = useState({ is: isClosed, turn: null as string | null })
  // Set during the render, which React repeats at once; the comparison keeps it from looping.
  // Closing in turn A notes A, and opening the panel again keeps that note, so A may not open it
  // any more. Turn B differs and may. Closing between turns notes null, which holds back no later
  // turn.
  if (closed.is !== isClosed) setClosed({ is: isClosed, turn: isClosed ? turn : closed.turn })
  const mayOpen = isWide && (turn === null || closed.turn !== turn)
  useLayoutEffect(() => allowOpening(mayOpen), [mayOpen])
}
