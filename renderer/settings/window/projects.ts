/** The projects that have settings. */
import { useEffect, useMemo } from 'react'
import { HOST_CAN } from '#renderer/foundation/page/host.ts'
import { localProjectKey } from '#renderer/foundation/projects/key.ts'
import type { LocalProject } from '#renderer/foundation/projects/records.ts'
import { useLocalProjects } from '#renderer/foundation/projects/useLocalProjects.ts'
import { pathBaseName } from '#renderer/foundation/state/list/folders.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { registerSettingsSearchSource } from '#renderer/shell/pieces/settings/search.ts'

export interface SettingsProject extends LocalProject {
  /** In the address. */
  key: string
}

export function useSettingsProjects(): readonly SettingsProject[] {
  const local = useLocalProjects()
  return useMemo(
    () => (HOST_CAN.folders ? local.map((project) => ({ ...project, key: localProjectKey(project.id) })) : []),
    [local],
  )
}

/** The search finds them by their names and folders. */
export function useProjectsInSearch(projects: readonly SettingsProject[]): void {
  useEffect(
    () =>
      registerSettingsSearchSource('projects', () =>
        projects.map(({ key, name, folder, folders }) => ({
          ...{ id: `project:${key}`, group: 'projects', groupLabel: translate('projects.title'), label: name },
          ...{ line: folder, terms: [...folders, ...folders.map(pathBaseName)] },
          target: { page: 'project', project: key },
        })),
      ),
    [projects],
  )
}
