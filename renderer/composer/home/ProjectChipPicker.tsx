/** Names the project that the next conversation will belong to, and leads to the others. */
import type { ReactNode } from 'react'
import pill from '#renderer/composer/permissions/pill.module.css'
import { samePath } from '#renderer/foundation/page/paths.ts'
import { projectForFolder } from '#renderer/foundation/projects/localProjects.ts'
import { useLocalProjects } from '#renderer/foundation/projects/useLocalProjects.ts'
import { useHost } from '#renderer/foundation/state/contexts.ts'
import { plainPath } from '#renderer/foundation/state/list/folders.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { ChevronDownIcon, ProjectsIcon } from '#renderer/kit/icons/icons.ts'
import { MenuDivider, MenuItem } from '#renderer/kit/menu/Menu.tsx'
import { OptionMenu } from '#renderer/shell/pieces/OptionMenu.tsx'
import { openPlace } from '#renderer/shell/stores/place.ts'
import { useOpenFolder } from './useRecentFolders.ts'

const NO_PROJECT = 'none'

export function ProjectChipPicker(): ReactNode {
  const folder = useHost(({ state }) => state.workspace)
  const scratchFolder = useHost(({ state }) => state.scratchFolder)
  const projects = useLocalProjects()
  const openFolder = useOpenFolder()
  const shown = projectForFolder(folder, { projects, scratchFolder })
  const others = projects.filter(({ id }) => id !== shown?.id)

  function choose(value: string) {
    if (value === (shown?.id ?? NO_PROJECT)) return
    const goal = value === NO_PROJECT ? scratchFolder : projects.find(({ id }) => id === value)?.folder
    if (goal && !(folder && samePath(goal, folder))) void openFolder(goal)
  }

  const word = translate('composer.project')
  const name = shown && plainPath(shown.name)
  return (
    <OptionMenu
      align="start"
      label={word}
      tooltip={{ label: word }}
      trigger={
        <button
          type="button"
          className={pill.pill}
          aria-label={name ? translate('common.pair', { a: word, b: name }) : word}
          data-size="chip"
          data-project-chip={shown?.id ?? NO_PROJECT}
        >
          <ProjectsIcon size={14} />
          <bdi className="cut">{name ?? word}</bdi>
          <ChevronDownIcon size={12} className={pill.chevron} />
        </button>
      }
      groups={[
        {
          value: shown?.id ?? NO_PROJECT,
          options: [
            { value: NO_PROJECT, label: translate('composer.project_none') },
            ...[...(shown ? [shown] : []), ...others].map(({ id, name }) => ({
              value: id,
              label: <bdi>{plainPath(name)}</bdi>,
            })),
          ],
          onChange: choose,
        },
      ]}
    >
      <MenuDivider />
      <MenuItem
        label={translate('projects.title')}
        icon={<ProjectsIcon />}
        data-project-manage=""
        onClick={() => openPlace({ kind: 'projects' })}
      />
    </OptionMenu>
  )
}
