/** Where the person's sessions run. */
import { type ReactNode, useEffect } from 'react'
import { useEnvironmentsBoard } from '#renderer/foundation/cloud/board.ts'
import { refreshComputers, refreshPlaces } from '#renderer/foundation/cloud/stores.ts'
import { translate, translatePlural } from '#renderer/foundation/texts/texts.ts'
import { EnvironmentsBoard, NewEnvironmentButton } from '#renderer/places/environments/board/EnvironmentsBoard.tsx'
import { CommandSection } from './pieces.tsx'

export function CommandEnvironmentsSection({ refreshes }: { refreshes: number }): ReactNode {
  const { rows, gate } = useEnvironmentsBoard()
  useEffect(() => {
    // Zero means that refresh hasn't been pressed yet. Without this check, merely opening the
    // section would ask for both lists again.
    if (refreshes === 0) return
    // Neither call is waited for, so a slow one doesn't hold up the other.
    void refreshComputers()
    void refreshPlaces()
  }, [refreshes])
  // The line gives counts only if there are rows and no gate: three rows of which two are `hot`
  // give 3 and 2. With no rows, or with a gate, it is the general line.
  return (
    <CommandSection
      title={translate('command.environments')}
      line={
        rows?.length && !gate
          ? translate('common.pair', {
              a: translatePlural('command.environments.count', rows.length),
              b: translatePlural('command.environments.ready', rows.filter(({ state }) => state === 'hot').length),
            })
          : translate('command.environments.line')
      }
      actions={<NewEnvironmentButton variant="glass" />}
    >
      <EnvironmentsBoard />
    </CommandSection>
  )
}
