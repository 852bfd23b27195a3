/** What the header calls the place where a conversation works. */
import { worktreeRepoRoot } from '#core/records/worktrees.ts'
import { HOST_CAN } from '#renderer/foundation/page/host.ts'
import { useWorkspaceStatus, useHost } from '#renderer/foundation/state/contexts.ts'
import { folderLabel } from '#renderer/foundation/state/list/folders.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'

/** Each part once, and without the empty ones. */
export const joinPairs = (parts: readonly (string | null | undefined)[]): string =>
  [...new Set(parts)].reduce<string>((a, b) => (a && b ? translate('common.pair', { a, b }) : a || b || ''), '')

/** Of a conversation's own folder, else of the window's. A copy that an agent works in is called like its repository. */
export function useFolderLabel(own: string | null): string | null {
  const shown = useHost(({ state }) => state.workspace)
  const scratch = useHost(({ state }) => state.scratchFolder)
  const branch = useWorkspaceStatus((workspace) => workspace?.branch)
  const folder = own ?? shown
  const label = folderLabel(worktreeRepoRoot(folder), scratch)
  // Where no files can be shown, nothing else names the branch.
  return label ? joinPairs([label, folder === shown && !HOST_CAN.files ? branch : null]) : null
}
