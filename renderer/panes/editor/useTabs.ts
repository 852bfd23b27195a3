/** Which files have a tab, and how tabs are closed. */
import { useEffect, useState } from 'react'
import { personWaits } from '#renderer/foundation/page/personWaits.ts'
import { discardEditorDraft, isEditorDraftDirty } from '#renderer/panes/drafts/drafts.ts'
import { forgetEditorTab, reconcileEditorTabs, usePreviewEditorTab } from '#renderer/panes/drafts/editorTabs.ts'
import { requestPaneFocus } from '#renderer/panes/panel/paneFocus.ts'
import { closeEditorTab, selectEditorTab, useWorkPane, WorkPaneStore } from '#renderer/shell/stores/workPane.ts'
import type { OpenFiles } from './openFiles.ts'
import type { EditorPlace } from './place.ts'

const none: readonly string[] = []

export function useTabs(scope: string, { person, folder }: EditorPlace, files: OpenFiles) {
  const paths = useWorkPane(({ editorTabs, editorTarget }) => (editorTarget === scope ? editorTabs : none))
  const path = useWorkPane(({ editorPath, editorTarget }) => (editorTarget === scope ? editorPath : null))
  // What the person has opened meanwhile is theirs.
  const following = useWorkPane(({ followAgent, editorAsked }) => followAgent && !editorAsked)
  const preview = usePreviewEditorTab(scope)
  /** The one about which the person is being asked. */
  const [closing, setClosing] = useState<string | null>(null)

  useEffect(() => {
    // Those of this one are still to come back.
    if (WorkPaneStore.getState().editorTarget !== scope) return
    const isDirty = (path: string) => isEditorDraftDirty(person, folder, path)
    const { evictPath } = reconcileEditorTabs(scope, { open: paths, active: path, following, isDirty })
    if (evictPath !== null && evictPath !== path) closeEditorTab(evictPath)
  }, [scope, paths, path, following, person, folder])

  /** Saving takes its time, and by now the tabs may be those of another conversation. */
  const isHere = () => WorkPaneStore.getState().editorTarget === scope

  function end(path: string, stillWaits = personWaits()) {
    setClosing(null)
    forgetEditorTab(scope, path)
    files.forget(path)
    if (!isHere()) return
    // Whoever closed it goes on in the next one.
    requestPaneFocus('editor', stillWaits)
    closeEditorTab(path)
  }

  return {
    ...{ paths, path, preview, closing },
    requestCloseTab(path: string) {
      if (isEditorDraftDirty(person, folder, path)) setClosing(path)
      else end(path)
    },
    keep: () => setClosing(null),
    async discard(path: string) {
      const stillWaits = personWaits()
      await discardEditorDraft(person, folder, path)
      end(path, stillWaits)
    },
    async save(path: string) {
      const file = files.of(path)
      const stillWaits = personWaits()
      await file.save()
      if (!file.isDirty()) return end(path, stillWaits)
      // The person sees there why it isn't saved.
      setClosing(null)
      if (isHere()) selectEditorTab(path)
    },
  }
}

export type Tabs = ReturnType<typeof useTabs>
