/**
 * A file that is dragged from the files pane to the composer. The drag itself carries only a token, so no other page can
 * make up a path, and a file of one conversation never lands in another.
 */
export const WORKSPACE_FILE_DRAG_TYPE = 'application/x-ridavuz-workspace-file'

let drag: { token: string; scope: string; path: string } | null = null

export function setWorkspaceFileDrag(data: DataTransfer, scope: string, path: string): void {
  drag = { token: crypto.randomUUID(), scope, path }
  data.setData(WORKSPACE_FILE_DRAG_TYPE, drag.token)
  data.effectAllowed = 'copy'
}

export function clearWorkspaceFileDrag(): void {
  drag = null
}

export function readWorkspaceFileDrag(data: DataTransfer, scope: string): string | null {
  return drag?.scope === scope && data.getData(WORKSPACE_FILE_DRAG_TYPE) === drag.token ? drag.path : null
}
