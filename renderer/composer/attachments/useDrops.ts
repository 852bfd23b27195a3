/** What is dragged to a composer: files from outside, and files of the folder from the tree beside it. */
import { type DragEvent, type RefObject, useEffect, useState } from 'react'
import type { Box } from '#renderer/composer/box/box.ts'
import { insertAtCaret } from '#renderer/composer/box/edits.ts'
import { fileMention } from '#renderer/foundation/attachments/prompt.ts'
import { useApp, useHost, useRegistry } from '#renderer/foundation/state/contexts.ts'
import { workPaneScopeKey } from '#renderer/shell/stores/workPane.ts'
import { readWorkspaceFileDrag, WORKSPACE_FILE_DRAG_TYPE } from '#renderer/transcript/setup/workspaceFileDrag.ts'
import { addDropTarget } from './fileDrops.ts'
import { takeFiles, takesFiles } from './takeIn.ts'

export function useDrops(box: Box, root: RefObject<HTMLElement | null>) {
  const [dropping, setDropping] = useState(false)
  // The returned function takes the target off the list again. A new box registers anew at the end
  // of that list, and so becomes the newest.
  useEffect(() => {
    if (!root.current) return
    return addDropTarget({
      element: root.current,
      // Asked during each drag or drop, so a change in what the box takes counts at once, without
      // registering again.
      accepts: () => takesFiles(box),
      hover: setDropping,
      take(files) {
        takeFiles(box, files)
        box.field.current?.focus()
      },
    })
  }, [box, root])

  const scope = useWorkPaneScope()
  const isWorkspaceFile = ({ dataTransfer }: DragEvent) =>
    dataTransfer.types.includes(WORKSPACE_FILE_DRAG_TYPE) && takesFiles(box)

  const boxEvents = {
    onDragOver(event: DragEvent) {
      if (!isWorkspaceFile(event)) return
      // A browser lets something be dropped only where dragover was stopped.
      event.preventDefault()
      event.dataTransfer.dropEffect = 'copy'
    },
    onDrop(event: DragEvent) {
      if (!isWorkspaceFile(event)) return
      event.preventDefault()
      // The path is read against the scope of this conversation. A drag from another one yields
      // none: the drop is still stopped, but nothing is written.
      const path = readWorkspaceFileDrag(event.dataTransfer, scope)
      if (path) insertAtCaret(box, `${fileMention(path, null)} `)
    },
  }
  return { dropping, boxEvents }
}

/**
 * Names the conversation on show, in the same form that the drag carries, so that the two can be
 * compared.
 */
function useWorkPaneScope(): string {
  const registry = useRegistry()
  const activeId = useApp(({ activeId }) => activeId)
  const readThread = useApp(({ readThread }) => readThread)
  return useHost(({ state }) => workPaneScopeKey(state, { activeId, readThread }, registry.get(activeId)?.meta))
}
