/*
 * Offers folders to start in: recent ones as chips, the system's chooser, and the scratch folder
 * if there is one. Chips and scratch go through the same `open`, which reads the list anew when a
 * folder cannot be opened. The chooser is asked of the host directly, and its failure is
 * swallowed. Nothing is drawn until the list has been read.
 */
import { useHost } from '#renderer/foundation/state/contexts.ts'
import { plainPath } from '#renderer/foundation/state/list/folders.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { Button } from '#renderer/kit/button/Buttons.tsx'
import { FolderIcon } from '#renderer/kit/icons/icons.ts'
import { Chip } from '#renderer/kit/styled/chip/Chip.tsx'
import { splitFolder } from './folders.ts'
import styles from './home.module.css'
import { useOpenFolder, useRecentFolders } from './useRecentFolders.ts'

/** The ways into a folder while the window has none. */
export function RecentFolderChips() {
  const api = useHost(({ api }) => api)
  const { folders, scratch, read } = useRecentFolders()
  const openFolder = useOpenFolder()
  // Which button leads depends on the list: none is drawn that would change a moment later.
  if (!folders) return null
  // With chips, they are the main way and the chooser becomes a quiet ghost button; with an empty
  // list the chooser is primary.
  const hasChips = folders.length > 0

  async function open(path: string) {
    // The host may have forgotten it.
    if (!(await openFolder(path))) await read()
  }

  return (
    <div className={styles.question} data-empty-recent-folders="">
      <p className={styles.hint}>{translate('empty.no_folder')}</p>
      {hasChips && (
        // biome-ignore lint/a11y/useSemanticElements: buttons that belong together, and no form
        <div role="group" className={styles.actions} aria-label={translate('empty.recent_folders')}>
          {folders.slice(0, 5).map((path) => {
            // Two folders may share a name, so the tooltip adds the parent. Without a parent it
            // shows the plain path instead.
            const { name, parent } = splitFolder(path)
            return (
              <Chip
                key={path}
                className={styles.folder}
                icon={<FolderIcon size={14} />}
                title={parent ? `${name} — ${parent}` : plainPath(path)}
                data-empty-recent-folder={path}
                onClick={() => void open(path)}
              >
                <bdi className="cut">{name}</bdi>
              </Chip>
            )
          })}
        </div>
      )}
      <div className={styles.actions} data-quiet={hasChips ? '' : undefined}>
        <Button
          variant={hasChips ? 'ghost' : 'primary'}
          data-action="choose-folder"
          onClick={() => void api.chooseFolder().catch(() => {})}
        >
          {translate('action.choose_folder')}
        </Button>
        {scratch && (
          <Button variant="ghost" data-action="start-without-folder" onClick={() => void open(scratch)}>
            {translate('empty.start_without_folder')}
          </Button>
        )}
      </div>
    </div>
  )
}
