/** What belongs to one project: its folders, and what agents are told there. */
import { type ReactNode, useState } from 'react'
import { HOST_CAN } from '#renderer/foundation/page/host.ts'
import { useAccountProjects } from '#renderer/foundation/projects/accountProjects.ts'
import { isLocalProjectKey } from '#renderer/foundation/projects/key.ts'
import {
  addProjectFolder,
  holdsFolder,
  readLocalProjects,
  removeProjectFolder,
  restoreLocalProject,
} from '#renderer/foundation/projects/localProjects.ts'
import { pathBaseName, plainPath, shortPath } from '#renderer/foundation/state/list/folders.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { useLocale } from '#renderer/foundation/texts/useLocale.tsx'
import { Button, IconButton } from '#renderer/kit/button/Buttons.tsx'
import { ModalDialog } from '#renderer/kit/dialog/TitledDialog.tsx'
import { CloseIcon, FolderIcon, PlusIcon } from '#renderer/kit/icons/icons.ts'
import { Notice } from '#renderer/kit/layout/pieces/Notice.tsx'
import { useToastManager } from '#renderer/kit/toast/toastManager.ts'
import { SignInNotice } from '#renderer/settings/account/SignInNotice.tsx'
import { useSettingsWindow } from '#renderer/settings/window/context.ts'
import { type SettingsProject, useSettingsProjects } from '#renderer/settings/window/projects.ts'
import { MeasuredList } from '#renderer/shell/pieces/MeasuredList.tsx'
import { handsFocusInPage, handsFocusWithin } from '#renderer/shell/pieces/settings/handFocus.ts'
import { CardActionRow, SettingsSection } from '#renderer/shell/pieces/settings/pageParts.tsx'
import { offerUndo } from '#renderer/sidebar/actions/undo.ts'
import { CustomizationsCard } from './CustomizationsCard.tsx'
import styles from './project.module.css'
import { ProjectName } from './ProjectName.tsx'
import { ProjectSkills } from './ProjectSkills.tsx'
import { useInventory } from './useInventory.ts'

/**
 * Finds the project for the active key, and says why when there is none. The order of the answers
 * matters: signed out, then failed, then still loading, and only after those that there is no
 * project or that it can't be reached.
 */
export function ProjectPage(): ReactNode {
  useLocale()
  const { activeProjectKey } = useSettingsWindow()
  const projects = useSettingsProjects()
  const { projects: ofAccount, hasFailed, isSignedOut, refresh } = useAccountProjects(false)
  const project = projects.find(({ key }) => key === activeProjectKey)
  if (!project) {
    // A null key belongs to neither kind, so it skips both account answers and ends at the loading
    // or the empty text.
    const isOfAccount = activeProjectKey !== null && !isLocalProjectKey(activeProjectKey)
    if (isOfAccount && isSignedOut && HOST_CAN.platform) {
      return <SignInNotice title={translate('projects.signed_out_open')} />
    }
    if (isOfAccount && hasFailed) {
      return (
        <div ref={handsFocusInPage}>
          <Notice tone="warning" action={{ label: translate('projects.retry'), onPress: refresh }}>
            {translate('projects.create.offline')}
          </Notice>
        </div>
      )
    }
    // Comes before the null check, so that "no projects" isn't claimed while the account's list
    // may still arrive. A local key that isn't found waits for it too.
    if (!ofAccount && !hasFailed && !isSignedOut) return <p role="status">{translate('projects.loading')}</p>
    if (activeProjectKey === null) return <p role="status">{translate('projects.empty')}</p>
    return <p role="status">{translate(isOfAccount ? 'projects.unavailable' : 'projects.local.unavailable')}</p>
  }
  // The key makes React build the page anew for another project. Without it, a half-typed name or
  // an open question about a folder would carry over to the next one.
  return <OneProject key={project.key} project={project} />
}

/**
 * The inventory is measured once here and shared by the customizations card and the skills, so
 * both speak of the same numbers. Each section asks visible for itself, which lets a search show
 * some of them and hide others.
 */
function OneProject({ project }: { project: SettingsProject }) {
  const { visible, matches } = useSettingsWindow()
  const inventory = useInventory(project)
  return (
    <div className={styles.page} data-project-settings="">
      {/* Among what a search has found, each page is named by the window. */}
      {matches === null && <ProjectName project={project} />}
      {visible('project_folders') && <Folders project={project} />}
      {visible('project_customizations') && <CustomizationsCard {...inventory} />}
      {visible('project_skills') && <ProjectSkills project={project} inventory={inventory.inventory} />}
    </div>
  )
}

/**
 * Made once for the module, so the folder rows keep the same ref from render to render.
 */
const handsFocusToFolders = handsFocusWithin('[data-setting]')

/**
 * Lists the folders and changes them. An account's project can lose its last folder and stay, but
 * a local one goes with it. That is why removing the last local folder asks first, and why its
 * undo restores the project and not just the folder.
 */
function Folders({ project }: { project: SettingsProject }) {
  const { api, host, go } = useSettingsWindow()
  const toasts = useToastManager()
  // The folder whose removal waits for a yes. Null keeps the dialog closed.
  const [last, setLast] = useState<string | null>(null)
  const person = host.account.person?.id ?? null
  const { id, name, folders, kind } = project
  const isOfAccount = kind === 'account'
  // Where to go once this project is gone: the first other one, or undefined, which leads to the
  // general page.
  const next = useSettingsProjects().find((other) => other.id !== id)

  function unlink(folder: string) {
    removeProjectFolder(id, folder, person)
    const title = translate('projects.local.folder_removed', { folder: pathBaseName(folder), name })
    // For an account's project, undo is simply adding the same folder again.
    offerUndo(toasts, title, () => void addProjectFolder(id, folder, person), person ?? undefined)
  }

  function remove(folder: string) {
    if (isOfAccount) return unlink(folder)
    // Read before the removal, because undo needs the project as it was and its place in the list.
    const all = readLocalProjects(person)
    const at = all.findIndex((one) => one.id === id)
    const before = all[at]
    const rest = removeProjectFolder(id, folder, person)
    // An empty rest means the last folder went, and the message then names the project as removed
    // instead of the folder.
    const title =
      rest.length > 0
        ? translate('projects.local.folder_removed', { folder: pathBaseName(folder), name })
        : translate('projects.local.removed', { name })
    // If the project was no longer in the list, at is -1 and before is undefined. There is nothing
    // to restore then, so no undo is offered.
    if (before) offerUndo(toasts, title, () => void restoreLocalProject(before, at, person), person ?? undefined)
  }

  // Picks a folder and adds it. For a local project it also looks for another local project that
  // holds the folder, so that the move can be told and undone.
  async function add() {
    // A picker that fails counts like one that was closed without a choice.
    const folder = await api.pickFolder().catch(() => null)
    if (folder && isOfAccount) return void addProjectFolder(id, folder, person)
    // Read after the picker has closed, since the projects may have changed while it was open.
    const all = readLocalProjects(person)
    const own = all.find((one) => one.id === id)
    // It may be gone by now.
    if (!folder || !own) return
    // Has to be looked up before the folder is added, as undo needs the other project as it was
    // while it still held the folder.
    const at = all.findIndex((one) => one !== own && holdsFolder(one, folder))
    addProjectFolder(id, folder, person)
    const before = all[at]
    // With no other holder, at is -1 and before is undefined. The folder was simply added, and no
    // message is needed.
    if (!before) return
    const title = translate('projects.local.folder_moved', { folder: pathBaseName(folder), name: own.name })
    const goBack = () => {
      // The folder leaves this project first, and then its former holder comes back at its old
      // place. The other way round, both would hold it for a moment.
      removeProjectFolder(id, folder, person)
      restoreLocalProject(before, at, person)
    }
    offerUndo(toasts, title, goBack, person ?? undefined)
  }

  return (
    <SettingsSection title={translate('settings.section.project_folders')}>
      <div data-setting="project_folders">
        {folders.length > 0 && (
          <MeasuredList
            className={styles.folders}
            count={folders.length}
            label={translate('settings.section.project_folders')}
          >
            {folders.map((folder) => (
              <li key={folder} ref={handsFocusToFolders} className={styles.folder}>
                <FolderIcon />
                <bdi className="cut">{plainPath(pathBaseName(folder))}/</bdi>
                <span className={`cut ${styles.path}`} title={plainPath(folder)}>
                  <bdi dir="ltr">{shortPath(folder)}</bdi>
                </span>
                <IconButton
                  label={translate('settings.project.remove_folder', { name: plainPath(pathBaseName(folder)) })}
                  icon={<CloseIcon size={14} />}
                  data-size="compact"
                  onClick={() => (folders.length > 1 || isOfAccount ? remove(folder) : setLast(folder))}
                />
              </li>
            ))}
          </MeasuredList>
        )}
        <CardActionRow
          icon={<PlusIcon />}
          label={translate('settings.project.add_folder')}
          dataTest="add-folder"
          onClick={() => void add()}
        />
      </div>
      {last !== null && (
        <ModalDialog
          open
          onOpenChange={(open) => open || setLast(null)}
          title={translate('settings.project.remove_last_title')}
          description={translate('settings.project.remove_last_body')}
          closeLabel={translate('action.close')}
          actions={
            <>
              <Button autoFocus onClick={() => setLast(null)}>
                {translate('action.cancel')}
              </Button>
              <Button
                variant="primary"
                onClick={() => {
                  // Only a local project with a single folder gets here, so this removes the
                  // project itself. The page then moves on, because its key no longer leads to a
                  // project. The target was chosen while rendering, before the removal.
                  remove(last)
                  go(next ? { page: 'project', project: next.key } : 'general')
                }}
              >
                {translate('projects.local.remove')}
              </Button>
            </>
          }
        />
      )}
    </SettingsSection>
  )
}
