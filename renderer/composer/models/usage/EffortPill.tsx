/*
 * Shows the effort level in use on a button and offers the others in a menu. It holds no level
 * itself: the shown level comes from the parent, a choice goes back through onChange, and the
 * button changes once the parent passes the new level. The same shown value marks the current
 * option in the menu.
 */
import type { ReactNode } from 'react'
import { effortLabel } from '#renderer/foundation/engine/modelChoice.ts'
import { type EffortLevel, isEffortLevel } from '#renderer/foundation/models/records.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { useLocale } from '#renderer/foundation/texts/useLocale.tsx'
import { ChevronDownIcon, LightbulbIcon } from '#renderer/kit/icons/icons.ts'
import { OptionMenu } from '#renderer/shell/pieces/OptionMenu.tsx'
import pill from '#renderer/composer/permissions/pill.module.css'

interface EffortPillProps {
  /** The level in use. */
  shown: EffortLevel
  /** In the order in which they are offered. */
  options: readonly EffortLevel[]
  /**
   * Called with values that have passed isEffortLevel.
   */
  onChange(level: EffortLevel): void
  /** Its keys: as a person reads them, and as `aria-keyshortcuts` has them. */
  shortcut?: string | undefined
  ariaShortcut?: string | undefined
}

/** How hard the model thinks: shown beside its name, and changed there. */
export function EffortPill({ shown, options, onChange, shortcut, ariaShortcut }: EffortPillProps): ReactNode {
  useLocale()
  const name = translate('model.thinking')
  // For "auto" the button draws a lightbulb in place of the word; its aria-label still names the
  // level, and data-auto is present for this case alone.
  const isAuto = shown === 'auto'
  return (
    <OptionMenu
      label={name}
      tooltip={{ label: name, ...(shortcut && { shortcut }) }}
      side="top"
      staysOpen
      marks={{ 'data-effort-menu': '' }}
      groups={[
        {
          label: name,
          value: shown,
          options: options.map((level) => ({
            value: level,
            label: effortLabel(level),
            marks: { 'data-effort': level },
          })),
          // The check narrows the menu's value to an EffortLevel; a value that isn't one is
          // dropped without a call.
          onChange: (level) => isEffortLevel(level) && onChange(level),
        },
      ]}
      trigger={
        <button
          type="button"
          className={pill.pill}
          aria-label={translate('model.thinking_value', { effort: effortLabel(shown) })}
          aria-keyshortcuts={ariaShortcut}
          data-model-effort={shown}
          data-auto={isAuto ? '' : undefined}
        >
          {isAuto ? <LightbulbIcon size={14} /> : effortLabel(shown)}
          <ChevronDownIcon size={12} className={pill.chevron} />
        </button>
      }
    />
  )
}
