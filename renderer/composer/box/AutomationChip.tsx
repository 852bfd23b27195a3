/*
 * Draws a chip with a remove button for as long as the box's automation store is on, and nothing
 * otherwise. The draft's sending state locks the button, so the automation can't be taken off a
 * message on its way.
 */
import { memo } from 'react'
import { useStore } from 'zustand'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { useLocale } from '#renderer/foundation/texts/useLocale.tsx'
import { CloseIcon } from '#renderer/kit/icons/icons.ts'
import { Chip } from '#renderer/kit/styled/chip/Chip.tsx'
import { Tooltip } from '#renderer/kit/tooltip/Tooltip.tsx'
import { type Box, removeAutomation } from './box.ts'
import styles from './composer.module.css'

/** Stands before the words while they describe an automation. */
export const AutomationChip = memo(function AutomationChip({ box }: { box: Box }) {
  useLocale()
  const isOn = useStore(box.automation)
  const sending = useStore(box.draft, ({ sending }) => sending)
  // Comes after the hooks, which React needs to run in the same order in every render.
  if (!isOn) return null
  const label = translate('composer.automation_remove')
  function remove() {
    removeAutomation(box)
    // The pressed button leaves with the chip, so the focus is handed to the field.
    box.field.current?.focus()
  }
  return (
    <Chip tone="accent" className={styles.command} data-composer-command="automation">
      {translate('composer.automation_chip')}
      <Tooltip label={label} side="top">
        <button type="button" aria-label={label} disabled={sending} onClick={remove}>
          <CloseIcon size={12} />
        </button>
      </Tooltip>
    </Chip>
  )
})
