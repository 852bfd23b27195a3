/** Opens the dialogs about worktrees, from wherever something leads there. */
import { createStore } from 'zustand/vanilla'

export type WorkspaceDialog = 'new' | 'existing'

export const shownDialog = createStore<{ dialog: WorkspaceDialog | null }>(() => ({ dialog: null }))

/** One that is open may be at work. */
const show = (dialog: WorkspaceDialog) => {
  if (!shownDialog.getState().dialog) shownDialog.setState({ dialog })
}

export const openNewWorkspaceDialog = () => show('new')
export const openExistingDialog = () => show('existing')
export const closeWorkspaceDialog = () => shownDialog.setState({ dialog: null })
