/** Naming the window's folder, and changing it. */
import { type ReactNode, useState } from 'react'
import pill from '#renderer/composer/permissions/pill.module.css'
import { HOST_CAN, useLayoutAllows } from '#renderer/foundation/page/host.ts'
import { isFilled } from '#renderer/foundation/slots.ts'
import { useWorkspaceStatus, useHost } from '#renderer/foundation/state/contexts.ts'
import { folderLabel, plainPath } from '#renderer/foundation/state/list/folders.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { CheckIcon, ChevronDownIcon, FolderIcon, GitBranchIcon, PlusIcon } from '#renderer/kit/icons/icons.ts'
import { Menu, MenuDivider, MenuItem } from '#renderer/kit/menu/Menu.tsx'
import { Tooltip } from '#renderer/kit/tooltip/Tooltip.tsx'
import { FolderSearch } from './FolderSearch.tsx'
import { folderKey, matchFolders, splitFolder } from './folders.ts'
import { openNewWorkspaceDialog } from './slots.ts'
import { useRecentFolders } from './useRecentFolders.ts'

/** The items of a menu that changes the window's folder; null where it can't be changed. Another `reset` clears its search. */
export function useFolderMenuItems(reset = 0): ReactNode {
  // Read before the early return, because React needs the same hooks in the same order at each
  // render.
  const { folders, current, scratch } = useRecentFolders()
  if (!HOST_CAN.folders) return null
  // As the key, another `reset` makes React mount a new component, so the search text held in its
  // state starts empty. A missing folder list counts as an empty one, which still leaves the item
  // for choosing a folder.
  return <FolderMenuItems key={reset} folders={folders ?? []} current={current} scratch={scratch} />
}

interface ItemsProps {
  folders: readonly string[]
  current: string | null
  scratch: string | undefined
}

function FolderMenuItems({ folders, current, scratch }: ItemsProps) {
  const api = useHost(({ api }) => api)
  const hasBranch = useWorkspaceStatus((workspace) => Boolean(workspace?.branch))
  // Something has to fill the dialog's slot, or the item for a new workspace would have nothing to
  // open.
  const hasWorktrees = useLayoutAllows('branch') && HOST_CAN.thisComputer && isFilled(openNewWorkspaceDialog)
  const [search, setSearch] = useState('')
  const matches = matchFolders(folders, search)

  // Compared by key and not by spelling: '/private/tmp/a/' and '/tmp/a' both come to '/tmp/a', so
  // either one gets the tick when the other is current.
  const isCurrent = (path: string) => current !== null && folderKey(path) === folderKey(current)
  // Shared by the recent folders and the scratch folder. React would write a false `aria-current`
  // out as "false"; undefined leaves the attribute off.
  const choice = (path: string) => ({
    'data-folder-choice': path,
    title: plainPath(path),
    'aria-current': isCurrent(path) || undefined,
    onClick() {
      setSearch('')
      // A folder that can't be opened is passed over in silence here. The catch only keeps the
      // rejection from going unhandled.
      api.openFolder(path).catch(() => {})
    },
  })

  return (
    <>
      {folders.length > 0 && <FolderSearch text={search} onChange={setSearch} />}
      {matches.map((path) => {
        // The parent is empty at the top of a disk, and then the item has no second line.
        const { name, parent } = splitFolder(path)
        return (
          <MenuItem
            key={path}
            {...choice(path)}
            label={<bdi>{name}</bdi>}
            detail={parent && <bdi dir="ltr">{parent}</bdi>}
            icon={isCurrent(path) ? <CheckIcon /> : <FolderIcon />}
          />
        )
      })}
      {search.trim() && matches.length === 0 && <MenuItem disabled label={translate('palette.no_match')} />}
      {matches.length > 0 && <MenuDivider />}
      {hasWorktrees && hasBranch && current !== scratch && (
        <MenuItem
          label={translate('workspace.new')}
          icon={<GitBranchIcon />}
          data-folder-new-workspace=""
          onClick={() => openNewWorkspaceDialog()}
        />
      )}
      <MenuItem
        label={translate(folders.length > 0 ? 'folder.choose_other' : 'action.choose_folder')}
        icon={<PlusIcon />}
        data-action="choose-folder"
        onClick={() => void api.chooseFolder().catch(() => {})}
      />
      {scratch && (
        <MenuItem
          {...choice(scratch)}
          label={translate('workspace.no_folder')}
          icon={isCurrent(scratch) && <CheckIcon />}
          data-folder-none=""
        />
      )}
    </>
  )
}

interface FolderMenuProps {
  size?: 'default' | 'chip'
  branch?: string | null
  /** The branch is written out, because nothing beside the menu names it. */
  showsBranch?: boolean
}

/**
 * With b null or empty this is a alone, so nested calls simply drop whatever part is missing.
 */
const pair = (a: string, b: string | null) => (b ? translate('common.pair', { a, b }) : a)

export function FolderMenu({ size = 'default', branch, showsBranch = false }: FolderMenuProps) {
  const folder = useHost(({ state }) => state.workspace)
  const scratch = useHost(({ state }) => state.scratchFolder)
  // Counts how often the menu was opened. The number serves as `reset` for the items.
  const [openings, setOpenings] = useState(0)
  const items = useFolderMenuItems(openings)

  // An empty label falls through to the invitation to choose a folder, as `||` passes over an
  // empty string too.
  const label = folderLabel(folder, scratch) || translate('action.choose_folder')
  const onBranch = branch ? pair(translate('review.git.branch_label'), plainPath(branch)) : null
  const tooltip = pair(folder ? plainPath(folder) : label, onBranch)

  // Null means that the folder can't be changed here, so its name stands without a button. The
  // branch is then written for screen readers, since no `aria-label` carries it.
  if (!items) {
    return (
      <Tooltip label={tooltip}>
        <span className={pill.pill}>
          <bdi className="cut">{label}</bdi>
          {onBranch && <span className="unseen">{onBranch}</span>}
        </span>
      </Tooltip>
    )
  }
  const trigger = (
    <button
      type="button"
      className={pill.pill}
      aria-label={pair(pair(translate('folder.label'), label), onBranch)}
      data-folder-menu=""
      data-size={size === 'chip' ? size : undefined}
    >
      <FolderIcon size={14} />
      <bdi className="cut">{label}</bdi>
      {showsBranch && branch && (
        <span className={pill.aside}>
          <GitBranchIcon size={14} />
          <bdi className="cut">{plainPath(branch)}</bdi>
        </span>
      )}
      <ChevronDownIcon size={12} className={pill.chevron} />
    </button>
  )
  // Only an opening counts: going from 0 to 1 gives the items a new key and drops the last search.
  // Closing leaves the number alone, so the list isn't mounted anew while it goes away.
  return (
    <Menu trigger={trigger} tooltip={tooltip} onOpenChange={(open) => open && setOpenings(openings + 1)}>
      {items}
    </Menu>
  )
}
