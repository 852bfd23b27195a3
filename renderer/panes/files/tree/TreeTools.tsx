/*
 * Draws the toolbar of a file tree and decides which folder its buttons mean. That folder follows
 * from the focused row, or else from the file in the editor, and is worked out again whenever the
 * tree's store changes. Making, reloading and collapsing are handed to the tree, while showing a
 * folder outside the app goes through the host. The button for the latter appears once the host
 * has named a usable file manager.
 */
import { type ReactNode, useEffect, useState } from 'react'
import { useStore } from 'zustand'
import { useApp, useHost } from '#renderer/foundation/state/contexts.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { canWriteWorkspaceFiles } from '#renderer/foundation/workspace/files.ts'
import { StyledToolbar, ToolbarItem } from '#renderer/kit/button/StyledToolbar.tsx'
import { FilePlusIcon, FoldIcon, FolderPlusIcon, FolderSearchIcon, RefreshIcon } from '#renderer/kit/icons/icons.ts'
import { useToastManager } from '#renderer/kit/toast/toastManager.ts'
import type { EditorPlace } from '#renderer/panes/editor/place.ts'
import styles from '#renderer/panes/files/files.module.css'
import { useWorkPane } from '#renderer/shell/stores/workPane.ts'
import { type FileTree, folderAt } from './fileTree.ts'

interface TreeToolsProps {
  tree: FileTree
  place: EditorPlace
  scope: string
  label: string
}

export function TreeTools({ tree, place, scope, label }: TreeToolsProps): ReactNode {
  const { listings, open, focused } = useStore(tree.store)
  const refreshChanges = useApp(({ refreshChanges }) => refreshChanges)
  // A file open in the editor for another scope says nothing about this tree, so it counts as
  // none.
  const edited = useWorkPane(({ editorPath, editorTarget }) => (editorTarget === scope ? editorPath : null))
  // The focused row wins over the edited file. `src/a.ts` gives `src`, a folder gives itself, and
  // with neither it is "", the top.
  const folder = folderAt(listings, focused ?? edited)
  const reveal = useFileManager(place)
  const canWrite = canWriteWorkspaceFiles({ ...place, isShared: false })

  // Both buttons that make something share this. They stay off until the top folder has a real
  // listing: not asked yet, loading and failed all count as not ready.
  const making = {
    disabled: typeof listings.get('') !== 'object',
    disabledReason: canWrite ? undefined : translate('files.worktree_write_unavailable'),
  }
  // The tree reads its top and open folders again, but the change counts on its rows come from the
  // app's state and need their own refresh. Neither waits for the other.
  function refresh() {
    tree.reload()
    void refreshChanges()
  }
  return (
    <StyledToolbar size="compact" aria-label={label} className={styles.later}>
      <ToolbarItem
        {...making}
        label={translate('files.new_file')}
        icon={<FilePlusIcon size={14} />}
        onClick={() => tree.make('file', folder)}
      />
      <ToolbarItem
        {...making}
        label={translate('files.new_folder')}
        icon={<FolderPlusIcon size={14} />}
        onClick={() => tree.make('folder', folder)}
      />
      <ToolbarItem label={translate('pulls.refresh')} icon={<RefreshIcon size={14} />} onClick={refresh} />
      <ToolbarItem
        label={translate('sessions.collapse_all')}
        icon={<FoldIcon size={14} />}
        disabled={open.size === 0}
        onClick={tree.collapseAll}
      />
      {reveal && (
        <ToolbarItem
          label={translate('files.reveal_in', { app: reveal.app })}
          icon={<FolderSearchIcon size={14} />}
          onClick={() => void reveal.show(folder)}
        />
      )}
    </StyledToolbar>
  )
}

/** The system's own program for files, where it can be opened. */
function useFileManager({ folder: root }: EditorPlace) {
  const toasts = useToastManager()
  const openIn = useHost(({ api }) => api.openIn)
  const [app, setApp] = useState<string | null>(null)
  useEffect(() => {
    const isUsable = ({ id, available }: { id: string; available: boolean }) => id === 'file_manager' && available
    // No match, or one that isn't available, gives null and so no button. If the list itself
    // fails, `app` stays as it was.
    openIn?.list().then(
      (targets) => setApp(targets.find(isUsable)?.label ?? null),
      () => {},
    )
  }, [openIn])
  // This has to stand below the hooks, which must run in the same order on each draw. Past it,
  // `openIn` and `root` are known to be there, which is what the `!` in `show` relies on.
  if (!openIn || app === null || root === null) return null

  async function show(folder: string) {
    // A rejected call becomes null, so it ends in the same toast as an answer that isn't ok.
    const outcome = await openIn!.open('file_manager', joinFolderPath(root!, folder)).catch(() => null)
    if (!outcome?.ok) toasts.add({ title: translate('actions.not_done') })
  }
  return { app, show }
}

/** In the folder's own way of writing. */
export function joinFolderPath(folder: string, path: string): string {
  // The top folder itself is given back untouched, with any separator it ends in.
  if (!path) return folder
  const isWindows = folder.includes('\\') && !folder.includes('/')
  // Separators at the folder's end are cut before one is added: `C:\work\` with `src/a` gives
  // `C:\work\src\a`, and `/` with `src` gives `/src`. A folder with both kinds of slash, or with
  // none, is joined by "/".
  const [separator, way] = isWindows ? ['\\', path.replaceAll('/', '\\')] : ['/', path]
  return `${folder.replace(/[\\/]+$/, '')}${separator}${way}`
}
