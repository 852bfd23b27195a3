import { CheckoutMenu as CheckoutSlot, openNewWorkspaceDialog as openNewSlot } from '#renderer/composer/home/slots.ts'
import { BranchPill as PillSlot } from '#renderer/composer/view/slots.ts'
import { lazyPart } from '#renderer/foundation/page/lazyPart.ts'
import { fill } from '#renderer/foundation/slots.ts'
import { readJobOperationStoreId } from '#renderer/foundation/workspace/engineCall.ts'
import { claimOfThread, completeWorktreeCleanup } from '#renderer/foundation/workspace/marks/commandClaims.ts'
import { addActions } from '#renderer/shell/actions/registry.ts'
import { WorkspaceDialogsSlot } from '#renderer/shell/slots.ts'
import { settleWorktreeCleanup } from '#renderer/sidebar/slots.ts'
import { workspaceActions } from './actions.ts'
import { openNewWorkspaceDialog } from './dialogs.ts'
import { WorkspaceDialogs } from './WorkspaceDialogs.tsx'

fill(WorkspaceDialogsSlot, WorkspaceDialogs)
fill(openNewSlot, openNewWorkspaceDialog)
fill(
  PillSlot,
  lazyPart(async () => (await import('./branch/BranchPill.tsx')).BranchPill),
)
fill(
  CheckoutSlot,
  lazyPart(async () => (await import('./CheckoutMenu.tsx')).CheckoutMenu),
)
fill(settleWorktreeCleanup, async (api, threadId, workspace) => {
  const token = (await claimOfThread(threadId)) && (await readJobOperationStoreId(api))
  if (token) await completeWorktreeCleanup(api, { threadId, workspace, token, restored: true })
})
addActions(workspaceActions)
