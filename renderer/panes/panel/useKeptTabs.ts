import { useEffect } from 'react'
import { rememberReadThreadWorkspace, unsavedFiles } from '#renderer/panes/drafts/drafts.ts'
import { useEditorPlace } from '#renderer/panes/editor/place.ts'
import { keepEditorTabs, returnToEditor } from '#renderer/shell/stores/workPane.ts'
import { useEditorScope } from './useEditorScope.ts'

/** Each conversation has its own tabs, as they were left there, and every file with unsaved text has one everywhere. */
export function useKeptTabs(hasEditor: boolean): void {
  const scope = useEditorScope()
  const place = useEditorPlace()
  useEffect(() => returnToEditor(scope), [scope])
  useEffect(() => {
    if (!hasEditor || !place) return
    const { person, folder, readThread } = place
    rememberReadThreadWorkspace(readThread, folder)
    let isOver = false
    void unsavedFiles(person, folder).then((paths) => {
      if (!isOver && paths.length > 0) keepEditorTabs(scope, paths)
    })
    return () => {
      isOver = true
    }
  }, [hasEditor, scope, place])
}
