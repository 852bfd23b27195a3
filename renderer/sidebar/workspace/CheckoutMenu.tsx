/*
 * Shows a pill with the checkout the window works in, and a menu to move to another worktree or
 * begin a new one. The worktrees are read on mount, for each new folder and whenever the menu
 * opens. From that list and the folder it works out which entry is the current one; choosing
 * another opens its path as the folder, and the new folder brings about the next reading.
 */
import { type ReactNode, useCallback, useEffect, useState } from 'react'
import { useOpenFolder } from '#renderer/composer/home/useRecentFolders.ts'
import pill from '#renderer/composer/permissions/pill.module.css'
import type { EngineWorktree } from '#core/engine/git.ts'
import { latest } from '#renderer/foundation/latest.ts'
import { samePath } from '#renderer/foundation/page/paths.ts'
import { useHost } from '#renderer/foundation/state/contexts.ts'
import { pathBaseName, plainPath } from '#renderer/foundation/state/list/folders.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { useLocale } from '#renderer/foundation/texts/useLocale.tsx'
import { listWorktrees } from '#renderer/foundation/workspace/worktrees.ts'
import { CheckIcon, ChevronDownIcon, GitBranchIcon, PlusIcon } from '#renderer/kit/icons/icons.ts'
import { Menu, MenuDivider, MenuItem } from '#renderer/kit/menu/Menu.tsx'
import { openNewWorkspaceDialog } from './dialogs.ts'

/**
 * A worktree without a branch goes by the name of its folder.
 */
const nameOf = ({ branch, path }: EngineWorktree) => branch ?? plainPath(pathBaseName(path))

/** Where the next conversation works: in the repository itself, or in one of its worktrees. */
export function CheckoutMenu({ folder, branch }: { folder: string; branch: string }): ReactNode {
  useLocale()
  const api = useHost(({ api }) => api)
  const [worktrees, setWorktrees] = useState<readonly EngineWorktree[]>([])
  // React calls `latest` once here, so all readings of this menu share one `begin`, and each call
  // of it outdates the one before.
  const [begin] = useState(latest)
  const open = useOpenFolder()

  /** What can't be read now was still true a moment ago. */
  const read = useCallback(async () => {
    // Taken before the wait: if the folder changes or the menu opens again meanwhile, this answer
    // is dropped and can't overwrite the newer one.
    const isLatest = begin()
    const told = await listWorktrees(api)
    // Git calls a worktree prunable when its folder is gone, for example, so there would be
    // nothing to open.
    if (told.ok && isLatest()) setWorktrees(told.value.worktrees.filter(({ prunable }) => !prunable))
  }, [api, begin])
  // biome-ignore lint/correctness/useExhaustiveDependencies: another folder has others
  useEffect(() => {
    void read()
    // Begins without reading, only to outdate an answer still on its way after a change of folder
    // or unmount.
    return () => void begin()
  }, [read, begin, folder])

  const here = worktrees.find(({ path }) => samePath(path, folder))
  const main = worktrees.find((tree) => tree.main)
  const others = worktrees.filter((tree) => !tree.main)
  // A folder that isn't in the list counts as the main checkout. So before the first answer, with
  // the list empty, the pill says local checkout; choosing that entry does nothing then.
  const isInMain = !here || here.main
  const label = isInMain ? translate('empty.local_checkout') : nameOf(here)

  const trigger = (
    <button
      type="button"
      className={pill.pill}
      aria-label={`${translate('branch_pill.worktree')}: ${label}`}
      data-checkout-mode={isInMain ? 'local' : 'worktree'}
    >
      <GitBranchIcon size={14} />
      <bdi className="cut">{label}</bdi>
      <ChevronDownIcon size={12} className={pill.chevron} />
    </button>
  )
  return (
    <Menu trigger={trigger} tooltip={plainPath(branch)} onOpenChange={(isOpen) => isOpen && void read()}>
      <MenuItem
        label={translate('empty.local_checkout')}
        icon={isInMain ? <CheckIcon /> : <GitBranchIcon />}
        aria-current={isInMain || undefined}
        data-checkout-choice="local"
        onClick={() => isInMain || !main || void open(main.path)}
      />
      {others.map((tree) => {
        // Comparing by identity is enough, because both come from the same list.
        const isHere = tree === here
        return (
          <MenuItem
            key={tree.path}
            label={<bdi>{nameOf(tree)}</bdi>}
            detail={<bdi dir="ltr">{plainPath(tree.path)}</bdi>}
            icon={isHere ? <CheckIcon /> : <GitBranchIcon />}
            aria-current={isHere || undefined}
            data-checkout-worktree={tree.path}
            onClick={() => isHere || void open(tree.path)}
          />
        )
      })}
      <MenuDivider />
      <MenuItem
        label={translate('workspace.new')}
        icon={<PlusIcon />}
        data-checkout-choice="worktree"
        onClick={openNewWorkspaceDialog}
      />
    </Menu>
  )
}
