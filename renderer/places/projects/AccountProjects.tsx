/** The projects of the person's account, and those that others share with them. */
import { memo, type ReactNode } from 'react'
import type { AccountProject, AccountProjects as Projects } from '#renderer/foundation/projects/accountProjects.ts'
import { HOST_CAN } from '#renderer/foundation/page/host.ts'
import { pathBaseName, plainPath } from '#renderer/foundation/state/list/folders.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { useLocale } from '#renderer/foundation/texts/useLocale.tsx'
import { IconButton } from '#renderer/kit/button/Buttons.tsx'
import { FolderIcon, FolderPlusIcon, MoreIcon, ProjectsIcon, UnplugIcon } from '#renderer/kit/icons/icons.ts'
import { CountTicker } from '#renderer/kit/layout/pieces/CountTicker.tsx'
import { Notice } from '#renderer/kit/layout/pieces/Notice.tsx'
import { ContextMenu, Menu, MenuItem } from '#renderer/kit/menu/Menu.tsx'
import { PlaceSkeleton } from '#renderer/places/frame/PlaceSkeleton.tsx'
import { openPlace } from '#renderer/shell/stores/place.ts'
import styles from './projects.module.css'
import type { ProjectWays } from './useProjectWays.ts'

/**
 * Only these three are used by the rows and their menus.
 */
type Ways = Pick<ProjectWays, 'open' | 'link' | 'unlink'>

interface AccountProjectsProps {
  list: Projects
  /** Those that the filter has left. */
  found: readonly AccountProject[]
  /**
   * Local folders by project id. A project without any may be missing from the record.
   */
  folders: Readonly<Record<string, readonly string[]>>
  ways: Ways
}

/**
 * One shared array for all projects without folders. A new `[]` on each render would be another
 * prop each time, and `Row` would render again despite `memo`.
 */
const none: readonly string[] = []

/**
 * The notice and the list can appear together, so projects that are known stay usable after a
 * failed refresh. The skeleton is shown only while nothing is known and nothing has failed. If the
 * filter leaves nothing, the heading goes along with the list.
 */
export function AccountProjects({ list, found, folders, ways }: AccountProjectsProps): ReactNode {
  return (
    <>
      {list.hasFailed && (
        <Notice
          tone="warning"
          className={styles.notice}
          action={{ label: translate('projects.retry'), onPress: list.refresh }}
        >
          {translate('projects.create.offline')}
        </Notice>
      )}
      {!list.projects && !list.hasFailed && <PlaceSkeleton />}
      {found.length > 0 && (
        <section>
          <h2>
            {translate('projects.all')}
            <CountTicker value={found.length} max={999} />
          </h2>
          <ul data-account-projects="">
            {found.map((project) => (
              <Row key={project.id} project={project} folders={folders[project.id] ?? none} ways={ways} />
            ))}
          </ul>
        </section>
      )}
    </>
  )
}

interface RowProps {
  project: AccountProject
  folders: readonly string[]
  ways: Ways
}

/**
 * Skips rendering while project, folders and ways are the same references, so callers should keep
 * these stable between renders.
 */
const Row = memo(function Row({ project, folders, ways }: RowProps) {
  // Each row listens to the language itself, since `memo` would otherwise hold it back when only
  // the parent renders again.
  useLocale()
  const { id, name, owner } = project
  // The first folder stands for the project: its base name is shown in the row, and the menu opens
  // it. Without a folder this is undefined, and the row names the owner instead, if there is one.
  const [folder] = folders
  // Counts the folders beyond the one named: three folders give ` (+2)`, and a single one gives
  // nothing. The full paths are in the title, one on each line.
  const others = folders.length > 1 ? ` (+${folders.length - 1})` : ''
  // The same element serves the context menu and the button's menu, so both offer the same
  // actions.
  const menu = <RowMenu project={project} folders={folders} ways={ways} />
  return (
    <ContextMenu menu={menu}>
      <li className={styles.row}>
        <ProjectsIcon />
        <button
          type="button"
          className={`cut ${styles.open}`}
          data-project={id}
          onClick={() => openPlace({ kind: 'project', id })}
        >
          <bdi>{name}</bdi>
        </button>
        <span className={`cut ${styles.detail}`} title={folders.map(plainPath).join('\n') || undefined}>
          {folder !== undefined ? (
            <>
              <bdi>{plainPath(pathBaseName(folder))}</bdi>
              {others}
            </>
          ) : (
            owner && translate('projects.shared_by', { name: owner })
          )}
        </span>
        <Menu
          align="end"
          trigger={
            <IconButton label={translate('action.more_for', { name })} icon={<MoreIcon />} data-size="compact" />
          }
        >
          {menu}
        </Menu>
      </li>
    </ContextMenu>
  )
})

/**
 * Opening the project is offered everywhere. The folder actions need a host that can handle
 * folders, and opening or unlinking also needs at least one linked folder; attaching doesn't, so a
 * further folder can be added at any time.
 */
function RowMenu({ project, folders, ways }: RowProps) {
  const { id } = project
  // Only opening uses this single folder. Unlinking is handed the whole list.
  const [folder] = folders
  return (
    <>
      <MenuItem
        label={translate('artifacts.open')}
        icon={<ProjectsIcon />}
        onClick={() => openPlace({ kind: 'project', id })}
      />
      {HOST_CAN.folders && folder !== undefined && (
        <MenuItem
          label={translate('projects.local.open')}
          icon={<FolderIcon />}
          onClick={() => void ways.open(folder)}
        />
      )}
      {HOST_CAN.folders && (
        <MenuItem
          label={translate('projects.local.attach')}
          icon={<FolderPlusIcon />}
          onClick={() => void ways.link(id)}
        />
      )}
      {HOST_CAN.folders && folder !== undefined && (
        <MenuItem
          label={translate('projects.local.unlink')}
          icon={<UnplugIcon />}
          onClick={() => ways.unlink(project, folders)}
        />
      )}
    </>
  )
}
