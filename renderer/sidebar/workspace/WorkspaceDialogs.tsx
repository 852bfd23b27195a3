/*
 * Shows the one workspace dialog that the shared store names, or nothing, and imports its code
 * dynamically. Just the named dialog is mounted, so closing it unmounts it and drops whatever
 * local state it held.
 */
import type { ReactNode } from 'react'
import { useStore } from 'zustand'
import { lazyPart } from '#renderer/foundation/page/lazyPart.ts'
import { closeWorkspaceDialog, shownDialog } from './dialogs.ts'

const NewWorkspace = lazyPart(async () => (await import('./NewWorkspaceDialog.tsx')).NewWorkspaceDialog)
const OpenExisting = lazyPart(async () => (await import('./existing/OpenExistingDialog.tsx')).OpenExistingDialog)

/** Each begins anew whenever it opens. */
export function WorkspaceDialogs(): ReactNode {
  const dialog = useStore(shownDialog, ({ dialog }) => dialog)
  if (dialog === 'new') return <NewWorkspace onClose={closeWorkspaceDialog} />
  return dialog === 'existing' ? <OpenExisting onClose={closeWorkspaceDialog} /> : null
}
