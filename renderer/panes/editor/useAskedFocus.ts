/*
 * Asks for the focus in the editor pane once for each new call to the editor.
 */
import { useEffect } from 'react'
import type { StillWaits } from '#renderer/foundation/page/personWaits.ts'
import { requestPaneFocus } from '#renderer/panes/panel/paneFocus.ts'
import { useWorkPane } from '#renderer/shell/stores/workPane.ts'

/**
 * Outlives the component, so a remount doesn't answer the same call again.
 */
let answered: StillWaits | null = null

/** Who opens a file goes on in it. */
export function useAskedFocus(): void {
  const call = useWorkPane(({ editorAsked }) => editorAsked)
  useEffect(() => {
    if (!call || call === answered) return
    answered = call
    requestPaneFocus('editor', call)
  }, [call])
}
