import type { ReactNode } from 'react'
import { useModelChoice } from '#renderer/foundation/engine/modelChoice.ts'
import { HOST_CAN, useLayoutAllows } from '#renderer/foundation/page/host.ts'
import { isFilled } from '#renderer/foundation/slots.ts'
import { PlacesSlot } from '#renderer/shell/slots.ts'
import { FolderMenu } from './folderMenu.tsx'
import styles from './home.module.css'
import { isPlaceGone } from './pageState.ts'
import { ProjectChipPicker } from './ProjectChipPicker.tsx'
import { CheckoutMenu, type HomeProject, WherePicker } from './slots.ts'
import type { HomePage } from './useHomePage.ts'

/** The row above the field that says where the conversation will run; null when there is nothing to say. */
export function useRunsInRow({ facts }: HomePage, modeMenu: ReactNode, project?: HomeProject): ReactNode {
  const { host, start, workspace } = facts
  const hasAgent = useModelChoice((choice) => choice.agent() !== null)
  const branch = (useLayoutAllows('branch') && workspace?.branch) || null
  const isLocal = !project && !start.environment && !isPlaceGone(start)

  // The folder is named while it loads too: a row that came and went would move the field under the person's hands.
  const hasFolder = isLocal && HOST_CAN.folders
  const hasPlaces = isFilled(PlacesSlot)
  const hasWhere = isFilled(WherePicker) && !(isLocal && !HOST_CAN.thisComputer && !start.places)
  const checkout = isFilled(CheckoutMenu) && isLocal && HOST_CAN.thisComputer && !host.homeFolder && host.workspace
  const modes = hasAgent ? null : modeMenu
  if (!hasFolder && !hasWhere && !(checkout && branch) && !modes) return null

  return (
    <div className={styles.runsIn} data-runs-in="">
      {hasFolder && <FolderMenu size="chip" branch={branch} showsBranch={!checkout} />}
      {hasWhere && <WherePicker size="chip" project={project} />}
      {(hasFolder || project) && hasPlaces && <ProjectChipPicker current={project} />}
      {checkout && branch && <CheckoutMenu folder={checkout} branch={branch} />}
      {modes}
    </div>
  )
}
