import { useEffect } from 'react'
import { rememberReadThreadWorkspace, unsavedFiles } from '#renderer/panes/drafts/drafts.ts'
import { useEditorPlace } from '#renderer/panes/editor/place.ts'
import { keepEditorTabs } from '#renderer/shell/stores/workPane.ts'
import { useEditorScope } from './useEditorScope.ts'

/** Every file with unsaved text has its tab, wherever the person goes and whenever they come back. */
export function useUnsavedTabs(hasEditor: boolean): void {
  const scope = useEditorScope()
  const place = useEditorPlace()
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
