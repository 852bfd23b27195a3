/*
 * Joins a call with the app bound to its tool and decides where that app can appear: under the
 * row, beside the conversation, or both. Binding and item make up `call`; scope, session and row
 * id turn it into `frame`, which an effect hands to the pane store and may open there. What has
 * opened by itself is kept outside the hook, so it outlasts the row.
 */
import { useEffect, useMemo } from 'react'
import { isPaneAvailable } from '#renderer/foundation/page/host.ts'
import { isFilled } from '#renderer/foundation/slots.ts'
import { useApp, useHost, useOpenPane } from '#renderer/foundation/state/contexts.ts'
import { useConversationPart } from '#renderer/foundation/state/useConversation.ts'
import { isLive, itemToolName } from '#renderer/foundation/thread/tools.ts'
import type { ToolRow } from '#renderer/foundation/thread/types.ts'
import { RightPanelSlot } from '#renderer/shell/slots.ts'
import { mcpAppScopeKey, openAppFrame, refreshMcpApp } from '#renderer/shell/stores/workPane.ts'
import { rememberOnce } from '#renderer/transcript/messages/once.ts'
import { type McpAppBinding, type McpAppCall, mcpAppCallOf, useMcpAppBinding } from './slots.ts'

export interface ToolApp {
  call: McpAppCall & { binding: McpAppBinding }
  /** It is shown under its row. */
  isInline: boolean
  /** Shows it beside the conversation, where there is a place for that. */
  open: (() => void) | undefined
}

/** An app opens by itself once: whoever has closed it doesn't get it back by scrolling. */
const autoOpenedAppFrames = new Set<string>()
const MOST_REMEMBERED = 128

const wants = ({ binding }: ToolApp['call'], place: string) => binding.entrypoints.some(({ type }) => type === place)

/** The app that a call's tool brings along, kept up to date wherever it is shown. */
export function useToolApp({ id, item }: ToolRow, settled: boolean): ToolApp | null {
  const showPane = useOpenPane()
  const openPane = isFilled(RightPanelSlot) && isPaneAvailable('mcp-app') ? showPane : null
  const binding = useMcpAppBinding(itemToolName(item))
  const scopeKey = useHost(({ state }) => mcpAppScopeKey(state))
  const sessionKey = useApp(({ readThread, activeId }) => readThread ?? activeId ?? 'home')
  // Without an app this is false whatever turn is active, so changes of turn don't matter to such
  // rows.
  const isTurnActive = useConversationPart(({ state }) => binding !== null && state.activeTurnId === item.turn_id)
  const isAtWork = !settled && (isTurnActive || isLive(item))

  const call = useMemo(() => binding && { ...mcpAppCallOf(item), binding }, [binding, item])
  // Kept stable because the effect below depends on it: a new object on each draw would run the
  // effect each time.
  const frame = useMemo(
    () => call && { ...call, scopeKey, sessionKey, sourceRowId: id },
    [call, scopeKey, sessionKey, id],
  )

  useEffect(() => {
    if (!frame) return
    // Comes before the conditions, so finished calls also pass on their latest state.
    refreshMcpApp(frame)
    // Has to precede `rememberOnce`: otherwise a call that may not open now would use up its only
    // opening.
    if (!openPane || !isAtWork || !wants(frame, 'aux_pane')) return
    const key = [frame.scopeKey, frame.sessionKey, frame.sourceRowId].join('|')
    if (rememberOnce(autoOpenedAppFrames, key, MOST_REMEMBERED)) openAppFrame(openPane, frame)
  }, [frame, openPane, isAtWork])

  if (!call || !frame) return null
  // Inline is also the fallback when there is no pane or the app names no place. With a pane and
  // only "aux_pane" named, it isn't drawn under the row.
  return {
    call,
    isInline: !openPane || !call.binding.entrypoints.length || wants(call, 'inline'),
    open: openPane ? () => openAppFrame(openPane, frame) : undefined,
  }
}
