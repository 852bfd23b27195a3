/** Names the project that the next conversation will belong to, and leads to the others. */
import { type ReactNode, useState } from 'react'
import pill from '#renderer/composer/permissions/pill.module.css'
import { HOST_CAN } from '#renderer/foundation/page/host.ts'
import { samePath } from '#renderer/foundation/page/paths.ts'
import { useAccountProjects } from '#renderer/foundation/projects/accountProjects.ts'
import { projectForFolder } from '#renderer/foundation/projects/localProjects.ts'
import { useLocalProjects, usePlacedProjects } from '#renderer/foundation/projects/useLocalProjects.ts'
import { useHost } from '#renderer/foundation/state/contexts.ts'
import { plainPath } from '#renderer/foundation/state/list/folders.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { ChevronDownIcon, ProjectsIcon } from '#renderer/kit/icons/icons.ts'
import { MenuDivider, MenuItem } from '#renderer/kit/menu/Menu.tsx'
import { OptionMenu } from '#renderer/shell/pieces/OptionMenu.tsx'
import { closePlace, openPlace } from '#renderer/shell/stores/place.ts'
import type { HomeProject } from './slots.ts'
import { useOpenFolder } from './useRecentFolders.ts'

/**
 * Stands for the lack of a project, both as the value of a menu option and in the chip's data
 * attribute. No project may have it as its id, or `choose` could not tell the two apart.
 */
const NO_PROJECT = 'none'

interface ProjectChipPickerProps {
  /** The one whose page this is. */
  current?: Pick<HomeProject, 'id' | 'name'> | undefined
}

export function ProjectChipPicker({ current }: ProjectChipPickerProps): ReactNode {
  const [isOpen, setOpen] = useState(false)
  const folder = useHost(({ state }) => state.workspace)
  const scratchFolder = useHost(({ state }) => state.scratchFolder)
  const local = useLocalProjects()
  // A host without folders could not open a local project, so there the menu offers those of the
  // account alone.
  const projects = HOST_CAN.folders ? local : []
  const ofAccount = useAccountProjects(isOpen).projects ?? []
  const openFolder = useOpenFolder()
  const placed = usePlacedProjects()
  // On a project's own page that project wins over whatever folder is open. Elsewhere the folder
  // decides, and a host without folders shows none.
  const shown = current ?? (HOST_CAN.folders ? projectForFolder(folder, { projects: placed, scratchFolder }) : null)
  // The shown project is taken out because the menu puts it first by itself. With b shown, local a
  // and b and account project c, the list reads: none, b, a, c.
  const others = [...projects, ...ofAccount].filter(({ id }) => id !== shown?.id)

  // An account project leads to its page, while a local project or none leads to a folder. The
  // order of the checks matters, since each later line relies on the earlier ones having returned.
  function choose(value: string) {
    if (value === (shown?.id ?? NO_PROJECT)) return
    if (ofAccount.some(({ id }) => id === value)) return openPlace({ kind: 'project', id: value })
    // Leaving the project's page comes before a folder is opened. If no project was asked for,
    // closing the page is already the whole answer and the open folder stays as it is.
    if (current) closePlace()
    if (current && value === NO_PROJECT) return
    // The goal is missing when there is no scratch folder or the id is not in the local list; then
    // nothing is opened. A goal that is already the open folder is not opened again either.
    const goal = value === NO_PROJECT ? scratchFolder : projects.find(({ id }) => id === value)?.folder
    if (goal && !(folder && samePath(goal, folder))) void openFolder(goal)
  }

  const word = translate('composer.project')
  const name = shown && plainPath(shown.name)
  return (
    <OptionMenu
      align="start"
      open={isOpen}
      onOpenChange={setOpen}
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
