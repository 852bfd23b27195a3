/*
 * Draws one setup command with a button that copies it and, where the caller allows a terminal, a
 * second that sends it there. Copying runs through useCopied, whose copied flag switches icon,
 * label and data attribute together. The terminal path goes around that hook: it copies the
 * command, leaves it in the shell command store and then fires a window event for whoever shows
 * the terminal.
 */
import type { ReactNode } from 'react'
import { copyText } from '#renderer/foundation/page/copyText.ts'
import type { SetupCommand } from '#renderer/foundation/page/setupCommands.ts'
import { SHOW_TERMINAL_EVENT } from '#renderer/foundation/routes/navigation.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { useLocale } from '#renderer/foundation/texts/useLocale.tsx'
import { Button } from '#renderer/kit/button/Buttons.tsx'
import { CheckIcon, CopyIcon, TerminalIcon } from '#renderer/kit/icons/icons.ts'
import { handToTerminal } from '#renderer/shell/stores/shellCommand.ts'
import { useCopied } from '#renderer/shell/pieces/useCopied.ts'
import styles from './setup.module.css'

export interface SetupCommandBarProps {
  setup: SetupCommand
  canTerminal: boolean
  compact?: boolean
  /** Without a ground of its own. */
  flush?: boolean
}

const COPIED_MS = 1500

/** A command that installs, updates or signs in an agent: to copy, or to take to the terminal. */
export function SetupCommandBar({
  setup,
  canTerminal,
  compact = false,
  flush = false,
}: SetupCommandBarProps): ReactNode {
  useLocale()
  const { command, kind } = setup
  const { copied, copy } = useCopied(command, COPIED_MS)
  // Shared by both buttons. An undefined data-size leaves the attribute out of the element.
  const button = { title: command, 'data-size': compact ? 'compact' : undefined }

  // The order matters: dispatchEvent runs its listeners before it returns, so a listener that
  // takes the pending command at once finds it only if it was handed over first. The copy's result
  // is ignored here, and the copy button keeps its label.
  function takeToTerminal() {
    copyText(command)
    handToTerminal(command)
    window.dispatchEvent(new Event(SHOW_TERMINAL_EVENT))
  }

  return (
    <div
      className={styles.bar}
      data-refusal-setup={command}
      data-refusal-kind={kind}
      data-compact={compact ? '' : undefined}
      data-flush={flush ? '' : undefined}
    >
      <code data-refusal-command="">{command}</code>
      <Button
        {...button}
        icon={copied ? <CheckIcon size={14} /> : <CopyIcon size={14} />}
        data-refusal-copy=""
        data-copied={copied ? '' : undefined}
        onClick={copy}
      >
        {translate(copied ? 'action.copied' : `connect.service.copy_${kind}`)}
      </Button>
      {canTerminal && (
        <Button
          {...button}
          variant="primary"
          icon={<TerminalIcon size={14} />}
          data-refusal-terminal=""
          onClick={takeToTerminal}
        >
          {translate(kind === 'login' ? 'connect.service.open_login' : 'code.run')}
        </Button>
      )}
    </div>
  )
}
