/*
 * Draws one local project as a row of the list, with a button that opens its main folder and a
 * menu for the rest. The same menu hangs on the row as a context menu and on the button at its
 * end. Opening and removing go through the `ways` handed in, while the settings are reached by
 * navigation. The row keeps no state of its own.
 */
import { memo, type ReactNode } from 'react'
import { localProjectKey } from '#renderer/foundation/projects/key.ts'
import type { LocalProject } from '#renderer/foundation/projects/records.ts'
import { openSettings } from '#renderer/foundation/routes/navigation.ts'
import { pathBaseName, plainPath, shortPath } from '#renderer/foundation/state/list/folders.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { useLocale } from '#renderer/foundation/texts/useLocale.tsx'
import { IconButton } from '#renderer/kit/button/Buttons.tsx'
import { CloseIcon, FolderIcon, MoreIcon, SettingsIcon } from '#renderer/kit/icons/icons.ts'
import { ContextMenu, Menu, MenuDivider, MenuItem, MenuSection } from '#renderer/kit/menu/Menu.tsx'
import { handsFocusToProjects } from './handFocus.ts'
import styles from './projects.module.css'
import type { ProjectWays } from './useProjectWays.ts'

interface ProjectRowProps {
  project: LocalProject
  /**
   * Just the two that a row needs, so the page can hand in its larger object as it is.
   */
  ways: Pick<ProjectWays, 'open' | 'remove'>
}

/**
 * `memo` compares both props by identity. A caller that makes a new `ways` object at each render
 * would have all rows drawn again.
 */
export const ProjectRow = memo(function ProjectRow({ project, ways }: ProjectRowProps): ReactNode {
  useLocale()
  // `folder` is the one that the row opens and shows; `folders` holds the whole list, that one
  // included.
  const { name, folder, folders } = project
  const menu = <ProjectMenu project={project} ways={ways} />
  // Counts the folders besides the one shown: three folders give " (+2)", a single one gives
  // nothing. The tooltip lists them all, one to a line.
  const others = folders.length > 1 ? ` (+${folders.length - 1})` : ''
  return (
    <ContextMenu menu={menu}>
      <li ref={handsFocusToProjects} className={styles.row}>
        <FolderIcon />
        <button
          type="button"
          className={`cut ${styles.open}`}
          data-local-project={folder}
          onClick={() => void ways.open(folder)}
        >
          <bdi>{plainPath(name)}</bdi>
        </button>
        <span className={`cut ${styles.detail}`} title={folders.map(plainPath).join('\n')}>
          <bdi dir="ltr">{shortPath(folder)}</bdi>
          {others}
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
 * With one folder a plain item opens it. Otherwise a section offers an item for each folder, with
 * its short path beside the name, as two folders can end in the same name. The path is the key, so
 * it must be unique within a project.
 */
function ProjectMenu({ project, ways }: ProjectRowProps) {
  const { id, folder, folders } = project
  return (
    <>
      {folders.length === 1 ? (
        <MenuItem
          label={translate('projects.local.open')}
          icon={<FolderIcon />}
          onClick={() => void ways.open(folder)}
        />
      ) : (
        <MenuSection label={translate('projects.local.open')}>
          {folders.map((one) => (
            <MenuItem
              key={one}
              label={<bdi>{plainPath(pathBaseName(one))}</bdi>}
              detail={<bdi dir="ltr">{shortPath(one)}</bdi>}
              icon={<FolderIcon />}
              onClick={() => void ways.open(one)}
            />
          ))}
        </MenuSection>
      )}
      <MenuItem
        label={translate('nav.settings')}
        icon={<SettingsIcon />}
        onClick={() => openSettings({ page: 'project', project: localProjectKey(id) })}
      />
      <MenuDivider />
      <MenuItem label={translate('projects.local.remove')} icon={<CloseIcon />} onClick={() => ways.remove(project)} />
    </>
  )
}
