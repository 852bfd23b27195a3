/** Sets the draft aside, and shows those that were. */
import { type ComponentProps, type ReactNode, useState } from 'react'
import type { PromptStashButton as Slot } from '#renderer/composer/box/slots.ts'
import { formatNumber } from '#renderer/foundation/texts/formats.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { useLocale } from '#renderer/foundation/texts/useLocale.tsx'
import { Button } from '#renderer/kit/button/Buttons.tsx'
import { SetAsideIcon } from '#renderer/kit/icons/icons.ts'
import { CountTicker } from '#renderer/kit/layout/pieces/CountTicker.tsx'
import { PopoverContentPart, PopoverRoot, PopoverTrigger } from '#renderer/kit/popover/popoverParts.tsx'
import { classes } from '#renderer/kit/styled/classes.ts'
import { Tooltip } from '#renderer/kit/tooltip/Tooltip.tsx'
import { joinClasses } from '#renderer/foundation/page/joinClasses.ts'
import styles from './stash.module.css'
import { StashList } from './StashList.tsx'
import { usePromptStash } from './usePromptStash.ts'

type StashButtonProps = ComponentProps<typeof Slot>

export function PromptStashButton(props: StashButtonProps): ReactNode {
  const { personId, workspace, canStash, disabled, shortcut, onStash, onRestore } = props
  useLocale()
  const [isOpen, setOpen] = useState(false)
  const stash = usePromptStash(personId, workspace, onRestore)
  const count = stash.entries.length
  const hasList = count > 0 || stash.removed !== null
  const isShown = isOpen && hasList && !disabled
  if (isOpen && !isShown) setOpen(false)
  if (disabled || !(canStash || hasList)) return null

  const n = formatNumber(count)
  const name = translate('composer.stash')
  const others = translate('composer.stash_open', { n })
  const button = (
    <Button
      variant="ghost"
      icon={<SetAsideIcon />}
      className={styles.trigger}
      aria-label={canStash ? name : others}
      data-composer-stash={canStash || undefined}
      data-composer-stash-toggle={count > 0 || undefined}
      onClick={hasList ? undefined : onStash}
    >
      {count > 0 && <CountTicker value={count} />}
    </Button>
  )
  if (!hasList) {
    return (
      <Tooltip label={name} shortcut={shortcut} side="top">
        {button}
      </Tooltip>
    )
  }

  const close = () => setOpen(false)
  return (
    <PopoverRoot open={isShown} onOpenChange={setOpen}>
      <Tooltip label={others} side="top" shouldOpen={() => !isShown}>
        <PopoverTrigger render={button} />
      </Tooltip>
      <PopoverContentPart
        className={joinClasses(classes.overlay, classes.anchored, styles.popover)}
        side="top"
        align="end"
        sideOffset={8}
        collisionPadding={16}
        aria-label={translate('composer.stash_title', { n })}
        data-composer-stash-popover=""
      >
        <StashList
          stash={stash}
          onStash={canStash ? () => [close(), onStash()] : null}
          // The draft that they have gone to takes the focus.
          onRestored={close}
        />
      </PopoverContentPart>
    </PopoverRoot>
  )
}
