/*
 * Offers a setup command as a button that puts it on the clipboard and doesn't run it. For as long
 * as the copied state lasts, label, icon and data attribute change together.
 */
import type { ReactNode } from 'react'
import type { SetupCommand } from '#renderer/foundation/page/setupCommands.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { Button, type ButtonProps } from '#renderer/kit/button/Buttons.tsx'
import { CheckIcon, CopyIcon } from '#renderer/kit/icons/icons.ts'
import { useCopied } from '#renderer/shell/pieces/useCopied.ts'
import { copyCommandLabel } from './setup.ts'

/**
 * The variant is optional and is passed on only when given, which leaves the choice to the
 * button's own default.
 */
interface CopyCommandProps extends Pick<ButtonProps, 'variant'> {
  setup: SetupCommand
  /** The agent's, where several stand on one page. */
  name?: string
}

/** Copies the command that would help. The tooltip shows it. */
export function CopyCommand({ setup: { command, kind }, name, variant }: CopyCommandProps): ReactNode {
  const { copied, copy } = useCopied(command)
  // The kind of command picks the label, such as the one for signing in, until copying replaces
  // it.
  const label = translate(copied ? 'action.copied' : copyCommandLabel(kind))
  return (
    <Button
      {...(variant && { variant })}
      data-size="compact"
      title={command}
      aria-label={name && `${label} – ${name}`}
      data-service-copy-command={command}
      data-service-copied={copied ? '' : undefined}
      icon={copied ? <CheckIcon size={14} /> : <CopyIcon size={14} />}
      onClick={copy}
    >
      {label}
    </Button>
  )
}
