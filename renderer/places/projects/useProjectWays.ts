/** What can be done with a project's folders on this computer. */
import { useOpenFolder } from '#renderer/composer/home/useRecentFolders.ts'
import { samePath } from '#renderer/foundation/page/paths.ts'
import {
  addLocalProject,
  addProjectFolder,
  readLocalProjects,
  removeLocalProject,
  removeProjectFolder,
  restoreLocalProject,
} from '#renderer/foundation/projects/localProjects.ts'
import type { LocalProject } from '#renderer/foundation/projects/records.ts'
import { useApp, useHost } from '#renderer/foundation/state/contexts.ts'
import { pathBaseName, plainPath } from '#renderer/foundation/state/list/folders.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { useToastManager } from '#renderer/kit/toast/toastManager.ts'
import { closePlace } from '#renderer/shell/stores/place.ts'
import { offerUndo } from '#renderer/sidebar/actions/undo.ts'

/**
 * Gathers what the page and its rows can do with projects. The functions are made anew at each
 * render and close over the person and workspace of that render.
 */
export function useProjectWays() {
  const api = useHost(({ api }) => api)
  const person = useHost(({ state }) => state.account.person?.id ?? null)
  const workspace = useHost(({ state }) => state.workspace)
  const startNew = useApp(({ startNew }) => startNew)
  const openFolder = useOpenFolder()
  const toasts = useToastManager()
  return {
    /** The window goes there, and a new conversation can begin. */
    async open(folder: string) {
      // A folder that is the workspace already needs no opening, yet the place still closes and a
      // new conversation starts.
      const isHere = workspace !== null && samePath(workspace, folder)
      // When the folder can't be opened, the person stays on the page.
      if (!isHere && !(await openFolder(folder))) return
      closePlace()
      startNew()
    },
    add: (folder: string) => void addLocalProject(folder, person),
    async pick() {
      // A failed pick is treated like a cancelled one: nothing is added.
      const folder = await api.pickFolder().catch(() => null)
      if (folder) addLocalProject(folder, person)
    },
    remove(project: LocalProject) {
      // The position must be read before the removal, since afterwards the project is no longer
      // found. Undo puts it back at this place in the list.
      const at = readLocalProjects(person).findIndex(({ id }) => id === project.id)
      removeLocalProject(project.id, person)
      const title = translate('projects.local.removed', { name: project.name })
      offerUndo(toasts, title, () => void restoreLocalProject(project, at, person), person ?? undefined)
    },
    /** Makes one of this computer's folders a project of the account's own. */
    async link(id: string) {
      const folder = await api.pickFolder().catch(() => null)
      if (folder) addProjectFolder(id, folder, person)
    },
    unlink({ id, name }: { id: string; name: string }, folders: readonly string[]) {
      // Takes only the links away, folder by folder; the account's project itself is not touched.
      for (const folder of folders) removeProjectFolder(id, folder, person)
      const folder = folders.map((one) => plainPath(pathBaseName(one))).join(', ')
      // Adds the folders back to the same project id, in the order they were given.
      const undo = () => folders.forEach((one) => void addProjectFolder(id, one, person))
      offerUndo(toasts, translate('projects.local.folder_removed', { folder, name }), undo, person ?? undefined)
    },
  }
}

/**
 * Derived from the hook, so a function added there is at once part of the type.
 */
export type ProjectWays = ReturnType<typeof useProjectWays>
