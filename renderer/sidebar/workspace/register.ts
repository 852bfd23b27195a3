/*
 * Connects the workspace features to the rest of the window, as an effect of being imported: it
 * fills slots that the shell and the composer declare, and adds the workspace actions to the
 * registry.
 */
import { CheckoutMenu as CheckoutSlot, openNewWorkspaceDialog as openNewSlot } from '#renderer/composer/home/slots.ts'
import { BranchPill as PillSlot } from '#renderer/composer/view/slots.ts'
import { lazyPart } from '#renderer/foundation/page/lazyPart.ts'
import { fill } from '#renderer/foundation/slots.ts'
import { addActions } from '#renderer/shell/actions/registry.ts'
import { WorkspaceDialogsSlot } from '#renderer/shell/slots.ts'
import { workspaceActions } from './actions.ts'
import { openNewWorkspaceDialog } from './dialogs.ts'
import { WorkspaceDialogs } from './WorkspaceDialogs.tsx'

fill(WorkspaceDialogsSlot, WorkspaceDialogs)
fill(openNewSlot, openNewWorkspaceDialog)
// The import sits inside the callback, so the component's module is loaded when that is called.
fill(
  PillSlot,
  lazyPart(async () => (await import('./branch/BranchPill.tsx')).BranchPill),
)
fill(
  CheckoutSlot,
  lazyPart(async () => (await import('./CheckoutMenu.tsx')).CheckoutMenu),
)
addActions(workspaceActions)
