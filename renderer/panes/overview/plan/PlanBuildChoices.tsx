/*
 * Offers one button for each posture in which the agent may carry out the plan, in the order of
 * `buildPostures`, and further buttons for those optional handlers that the caller passes. A click
 * only reports the posture through `onBuild`; the thread's settings are not touched here.
 */
import { type ReactNode, useId } from 'react'
import type { BuildPosture } from '#renderer/composer/view/slots.ts'
import { usePermissionDefaults } from '#renderer/foundation/permissions/defaults.ts'
import { parsePosture } from '#renderer/foundation/permissions/words.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { useLocale } from '#renderer/foundation/texts/useLocale.tsx'
import { Button } from '#renderer/kit/button/Buttons.tsx'
import { buildPostures } from './buildFromPlan.ts'
import styles from './plan.module.css'

interface PlanBuildChoicesProps {
  /**
   * Disables the postures and the choice to keep planning. Inspecting stays possible meanwhile.
   */
  busy?: boolean
  onBuild(posture: BuildPosture): void
  onKeepPlanning?: (() => void) | undefined
  onInspect?: (() => void) | undefined
}

/** How freely the agent may work on what it has planned. */
export function PlanBuildChoices({
  busy = false,
  onBuild,
  onKeepPlanning,
  onInspect,
}: PlanBuildChoicesProps): ReactNode {
  useLocale()
  const label = useId()
  // Undefined when the defaults carry no list, and then auto_review is left out. The other two
  // postures show whatever the list says: with "ask" and "auto_review" offered there are three
  // buttons, with "ask" alone there are two.
  const offered = usePermissionDefaults().offered?.map(parsePosture)
  // Not every Engine can review by itself.
  const postures = buildPostures.filter((posture) => posture !== 'auto_review' || offered?.includes(posture))
  return (
    // biome-ignore lint/a11y/useSemanticElements: these are no fields of a form
    <div role="group" aria-labelledby={label} className={styles.choices} data-plan-build-choices="">
      <span id={label} className={styles.caption}>
        {translate('plan.build')}
      </span>
      {postures.map((posture) => (
        <Button
          key={posture}
          variant={posture === 'accept_edits' ? 'primary' : 'glass'}
          disabled={busy}
          focusableWhenDisabled
          data-plan-build={posture}
          onClick={() => onBuild(posture)}
        >
          {translate(`permission.${posture}`)}
        </Button>
      ))}
      {onKeepPlanning && (
        <Button variant="ghost" disabled={busy} focusableWhenDisabled data-plan-keep="" onClick={onKeepPlanning}>
          {translate('plan.keep_planning')}
        </Button>
      )}
      {onInspect && (
        <Button variant="ghost" data-plan-inspect="" onClick={onInspect}>
          {translate('plan.inspect')}
        </Button>
      )}
    </div>
  )
}
