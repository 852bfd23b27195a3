import { useEffect } from 'react'
import { useApp, useHost } from '#renderer/foundation/state/contexts.ts'
import { useThreadFolder } from '#renderer/foundation/state/useThreadFolder.ts'
import { rememberReadThreadWorkspace, unsavedFiles } from '#renderer/panes/drafts/drafts.ts'
import { keepEditorTabs } from '#renderer/shell/stores/workPane.ts'
import { useEditorScope } from './useEditorScope.ts'

/** Every file with unsaved text has its tab, wherever the person goes and whenever they come back. */
export function useUnsavedTabs(hasEditor: boolean): void {
  const scope = useEditorScope()
  const person = useHost(({ state }) => state.account.person?.id ?? null)
  const folder = useThreadFolder()
  const readThread = useApp(({ readThread }) => readThread)
  useEffect(() => {
    if (!hasEditor) return
    rememberReadThreadWorkspace(readThread, folder)
    let isOver = false
    void unsavedFiles(person, folder).then((paths) => {
      if (!isOver && paths.length > 0) keepEditorTabs(scope, paths)
    })
    return () => {
      isOver = true
    }
  }, [hasEditor, scope, person, folder, readThread])
}
