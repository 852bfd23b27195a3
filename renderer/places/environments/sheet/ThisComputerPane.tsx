/** Where the window works on this computer. It is told here, and changed elsewhere. */
import { type ReactNode, useEffect, useState } from 'react'
import { look } from '#renderer/foundation/failure/ask.ts'
import { useHost, useWorkspaceStatus } from '#renderer/foundation/state/contexts.ts'
import { plainPath, shortPath } from '#renderer/foundation/state/list/folders.ts'
import { translate, translatePlural } from '#renderer/foundation/texts/texts.ts'
import { Button } from '#renderer/kit/button/Buttons.tsx'
import { GitBranchIcon } from '#renderer/kit/icons/icons.ts'
import { Chip } from '#renderer/kit/styled/chip/Chip.tsx'
import { useFolderRepository } from '#renderer/places/environments/useFolderRepository.ts'
import { thisComputerName } from '#renderer/places/where/startPlace.ts'
import { FormBlock, Says } from './FormBlock.tsx'
import { requestMove } from './moves.ts'
import styles from './sheet.module.css'

/** How many files no commit holds; null when nobody can say. */
function useChangedFiles(folder: string | null) {
  // Asks again whenever the host's api or the folder changes.
  const api = useHost(({ api }) => api)
  // Begins at 0 and not at null, so that the pane doesn't claim the status is unavailable before
  // the first answer has come.
  const [count, setCount] = useState<number | null>(0)
  useEffect(() => {
    // Belongs to this one run of the effect. The cleanup turns it off, so a late answer about an
    // earlier folder can't overwrite the count of the current one.
    let isWanted = true
    void look(api, 'GET /v1/git', { expectedWorkspace: folder }).then((status) => {
      // No answer and an answer marked status_unavailable both become null. A status with three
      // files gives 3, one with an empty list gives 0.
      if (isWanted) setCount(!status || status.status_unavailable ? null : status.files.length)
    })
    return () => {
      isWanted = false
    }
  }, [api, folder])
  return count
}

/**
 * Nothing can be edited here and no editor is registered by this pane, so its close button has no
 * changes of its own to ask about.
 */
export function ThisComputerPane(): ReactNode {
  // Null when no folder is open. A path is shown short with the plain one as its tooltip, and kept
  // left to right even within text that runs the other way.
  const folder = useHost(({ state }) => state.workspace)
  const branch = useWorkspaceStatus((info) => info?.branch)
  const repository = useFolderRepository()
  // Hooks have to run in each render, so this is asked without a folder too, and even if the block
  // that shows the count is left out.
  const changed = useChangedFiles(folder)
  const name = thisComputerName()
  // The repository block needs a repository or a branch. With 'acme/site' and 'main' the chip
  // reads 'acme/site · main', with the branch alone just 'main'. A count of 0 makes its line
  // false, and FormBlock then draws no paragraph.
  return (
    <>
      <div className={`scroll ${styles.scroller}`}>
        <div className={styles.form} data-environment-pane="this-mac">
          <FormBlock title={translate('environments.name')}>
            <Says>{name}</Says>
          </FormBlock>
          <FormBlock title={translate('environments.runs_on')}>
            <Says data-environment-runs-on="this-mac">{name}</Says>
          </FormBlock>
          <FormBlock title={translate('environments.folder')}>
            <Says data-environment-folder="">
              {folder ? (
                <bdi dir="ltr" title={plainPath(folder)}>
                  {shortPath(folder)}
                </bdi>
              ) : (
                translate('environments.no_folder')
              )}
            </Says>
          </FormBlock>
          {(repository || branch) && (
            <FormBlock
              title={translate('environments.repositories')}
              line={
                changed === null
                  ? translate('environments.status_unavailable')
                  : changed > 0 && translatePlural('changes.files', changed)
              }
            >
              <div className={styles.chips}>
                <Chip icon={<GitBranchIcon size={12} />} data-environment-repo="">
                  {[repository, branch].filter(Boolean).join(' · ')}
                </Chip>
              </div>
            </FormBlock>
          )}
        </div>
      </div>
      <footer className={styles.foot}>
        <Button className={styles.last} onClick={() => requestMove({ to: null })}>
          {translate('action.close')}
        </Button>
      </footer>
    </>
  )
}
