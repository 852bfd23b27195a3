/** The projects that have settings. */
import { useEffect, useMemo } from 'react'
import { HOST_CAN } from '#renderer/foundation/page/host.ts'
import { useAccountProjects } from '#renderer/foundation/projects/accountProjects.ts'
import { localProjectKey } from '#renderer/foundation/projects/key.ts'
import type { LocalProject } from '#renderer/foundation/projects/records.ts'
import { useLocalProjects, useProjectFolders } from '#renderer/foundation/projects/useLocalProjects.ts'
import { pathBaseName } from '#renderer/foundation/state/list/folders.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { registerSettingsSearchSource } from '#renderer/shell/pieces/settings/search.ts'

export interface SettingsProject extends LocalProject {
  /** In the address. */
  key: string
  kind: 'local' | 'account'
  /** Others may own one of the account's. */
  isOwn: boolean
}

/** Those of this computer, then those of the account. `reads`: for the one that reads the account's for all the others. */
export function useSettingsProjects(reads = false): readonly SettingsProject[] {
  const local = useLocalProjects()
  const { projects: ofAccount } = useAccountProjects(reads)
  const linked = useProjectFolders()
  return useMemo(() => {
    const here = HOST_CAN.folders ? local : []
    return [
      ...here.map((one) => ({ ...one, key: localProjectKey(one.id), kind: 'local' as const, isOwn: true })),
      ...(ofAccount ?? []).map(({ id, name, role }) => {
        const folders = linked[id] ?? []
        const [folder = ''] = folders
        return { id, key: id, kind: 'account' as const, name, folder, folders, isOwn: role === 'owner' }
      }),
    ]
  }, [local, ofAccount, linked])
}

/** The search finds them by their names and folders. */
export function useProjectsInSearch(projects: readonly SettingsProject[]): void {
  useEffect(
    () =>
      registerSettingsSearchSource('projects', () =>
        projects.map(({ key, name, folder, folders }) => ({
          ...{ id: `project:${key}`, group: 'projects', groupLabel: translate('projects.title'), label: name },
          ...{ line: folder || null, terms: [...folders, ...folders.map(pathBaseName)] },
          target: { page: 'project', project: key },
        })),
      ),
    [projects],
  )
}
