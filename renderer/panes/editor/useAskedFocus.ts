import { useEffect } from 'react'
import { dropPaneFocus, requestPaneFocus } from '#renderer/panes/panel/paneFocus.ts'
import { useWorkPane } from '#renderer/shell/stores/workPane.ts'

let answered = 0

/** Who opens a file goes on in it, unless they have begun to type elsewhere before it was there. */
export function useAskedFocus(): void {
  const call = useWorkPane(({ editorJumpSeq }) => editorJumpSeq)
  const isAsked = useWorkPane(({ editorAsked }) => editorAsked)
  useEffect(() => {
    if (call === answered) return
    answered = call
    if (!isAsked) return
    requestPaneFocus('editor')
    const drop = () => dropPaneFocus('editor')
    addEventListener('beforeinput', drop, { capture: true, once: true })
    return () => removeEventListener('beforeinput', drop, true)
  }, [call, isAsked])
}
