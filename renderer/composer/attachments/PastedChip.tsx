/** A long paste as one small thing, with a look inside. */
import type { PastedItem } from '#renderer/foundation/attachments/items.ts'
import { previewText } from '#renderer/foundation/attachments/pastes.ts'
import { joinClasses } from '#renderer/foundation/page/joinClasses.ts'
import { formatNumber } from '#renderer/foundation/texts/formats.ts'
import { translate, translatePlural } from '#renderer/foundation/texts/texts.ts'
import { Button } from '#renderer/kit/button/Buttons.tsx'
import { ClipboardIcon } from '#renderer/kit/icons/icons.ts'
import { PopoverContentPart, PopoverRoot, PopoverTrigger } from '#renderer/kit/popover/popoverParts.tsx'
import { classes } from '#renderer/kit/styled/classes.ts'
import { useCopied } from '#renderer/shell/pieces/useCopied.ts'
import styles from './tray.module.css'

const COPIED_MS = 1500

interface PastedChipProps {
  item: PastedItem
  /** The draft can't be changed now. */
  locked: boolean
  /**
   * Attachments passes unfoldPasted here, which writes the text into the draft and then removes
   * the item, so the chip and its preview disappear with it.
   */
  onInsert(): void
}

/**
 * The preview shows what previewText makes of the text, while copying and inserting work with the
 * whole of it. Being locked disables only the insert button: looking inside and copying change
 * nothing in the draft and stay possible.
 */
export function PastedChip({ item, locked, onInsert }: PastedChipProps) {
  // Worded once for two places, the chip and the line under the preview. A paste of 15 lines reads
  // "15 lines" in both.
  const lines = translatePlural('composer.pasted_lines', item.lines)
  return (
    <PopoverRoot>
      <PopoverTrigger className={styles.name} data-pasted-chip={item.id}>
        <ClipboardIcon size={14} />
        <span className="cut">{translate('composer.pasted_chip', { lines })}</span>
      </PopoverTrigger>
      <PopoverContentPart
        className={joinClasses(classes.overlay, classes.anchored, styles.preview)}
        aria-label={item.name}
        data-pasted-preview=""
        side="top"
        align="start"
        sideOffset={8}
        collisionPadding={16}
      >
        <pre dir="ltr">{previewText(item.text)}</pre>
        <footer>
          <span className="cut">{translate('composer.pasted_meta', { lines, chars: formatNumber(item.chars) })}</span>
          <CopyButton text={item.text} />
          <Button data-size="compact" disabled={locked} onClick={onInsert}>
            {translate('composer.pasted_insert')}
          </Button>
        </footer>
      </PopoverContentPart>
    </PopoverRoot>
  )
}

/**
 * Keeps the copied state to itself, so that a change of its label redraws this button and not the
 * preview beside it.
 */
function CopyButton({ text }: { text: string }) {
  const { copied, copy } = useCopied(text, COPIED_MS)
  return (
    <Button variant="ghost" data-size="compact" onClick={copy}>
      {translate(copied ? 'action.copied' : 'action.copy')}
    </Button>
  )
}
