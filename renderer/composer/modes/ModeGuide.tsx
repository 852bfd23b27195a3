/*
 * Shows the modes as cards in a modal dialog, for a parent that holds both the open state and the
 * chosen value. Pressing a card reports its id through onChange and then asks to be closed through
 * onClose; nothing is remembered here. ModeMenu hands the same options to its menu and to this
 * dialog, so both agree on names, notes and what can be chosen.
 */
import { useRef } from 'react'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { Button } from '#renderer/kit/button/Buttons.tsx'
import { ModalDialog } from '#renderer/kit/dialog/TitledDialog.tsx'
import { Chip } from '#renderer/kit/styled/chip/Chip.tsx'
import styles from './modes.module.css'
import { modeTools } from './texts.ts'

export interface ModeOption {
  value: string
  label: string
  detail: string
  /** Why it can't be chosen. */
  note: string | null
  /**
   * ModeMenu sets this exactly when there is a note, so a card that can't be pressed also says
   * why.
   */
  disabled: boolean
}

interface Props {
  open: boolean
  options: readonly ModeOption[]
  value: string
  onChange(id: string): void
  onClose(): void
}

/** The modes side by side, with more about each than a menu has room for. */
export function ModeGuide({ open, options, value, onChange, onClose }: Props) {
  // Focus begins on the close button and not on a card, so pressing Enter right after opening
  // changes nothing.
  const closeButton = useRef<HTMLButtonElement>(null)

  function choose(id: string) {
    // Pressing the active card only closes the guide; the parent hears of real changes alone.
    if (id !== value) onChange(id)
    onClose()
  }

  return (
    <ModalDialog
      open={open}
      onOpenChange={(next) => next || onClose()}
      title={translate('mode.guide.title')}
      description={translate('mode.guide.line')}
      closeLabel={translate('action.close')}
      initialFocus={closeButton}
      actions={
        <Button ref={closeButton} variant="primary" onClick={onClose}>
          {translate('action.close')}
        </Button>
      }
    >
      <ul className={styles.guide} data-mode-guide="">
        {options.map(({ value: id, label, detail, note, disabled }) => {
          // Null for a mode that the pages have no texts for; its card then goes without this
          // line.
          const tools = modeTools(id)
          return (
            <li key={id} data-mode-guide-item={id} data-active={id === value || undefined}>
              <button
                type="button"
                className={styles.card}
                aria-pressed={id === value}
                disabled={disabled}
                data-ring="inside"
                data-mode-guide-select={id}
                onClick={() => choose(id)}
              >
                <strong>
                  {label}
                  {id === value && <Chip tone="accent">{translate('mode.active')}</Chip>}
                </strong>
                {detail && <span>{detail}</span>}
                {tools && <small>{tools}</small>}
                {note && <small>{note}</small>}
              </button>
            </li>
          )
        })}
      </ul>
    </ModalDialog>
  )
}
