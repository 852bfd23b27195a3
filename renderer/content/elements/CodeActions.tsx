import { memo, type ReactNode, useId } from 'react'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { useLocale } from '#renderer/foundation/texts/useLocale.tsx'
import { IconButton } from '#renderer/kit/button/Buttons.tsx'
import { CheckIcon, CopyIcon, FoldIcon, UnfoldIcon, WrapTextIcon } from '#renderer/kit/icons/icons.ts'
import styles from './code.module.css'
import { RunButton } from './RunButton.tsx'

export interface CodeActionsProps {
  wraps: boolean
  onWrap(wraps: boolean): void
  /** The words that offer all lines; null for a block that doesn't fold. */
  seeAll: string | null
  isExpanded: boolean
  onExpand(isExpanded: boolean): void
  command: string | null
  /** How the code begins: several blocks would have the same button. */
  beginning: string
  isCopied: boolean
  onCopy(): void
}

/** The buttons in the header of a code block. They aren't drawn again while the code arrives. */
export const CodeActions = memo(function CodeActions(props: CodeActionsProps): ReactNode {
  const { wraps, onWrap, seeAll, isExpanded, onExpand, command, beginning, isCopied, onCopy } = props
  useLocale()
  const id = useId()
  return (
    <div className={styles.actions}>
      <IconButton
        label={translate(wraps ? 'markdown.unwrap_lines' : 'markdown.wrap_lines')}
        icon={<WrapTextIcon size={14} />}
        aria-pressed={wraps}
        data-size="compact"
        data-code-wrap=""
        onClick={() => onWrap(!wraps)}
      />
      {seeAll && (
        <IconButton
          label={isExpanded ? translate('sessions.show_less') : seeAll}
          icon={isExpanded ? <FoldIcon size={14} /> : <UnfoldIcon size={14} />}
          aria-expanded={isExpanded}
          data-size="compact"
          data-code-collapse=""
          onClick={() => onExpand(!isExpanded)}
        />
      )}
      {command && <RunButton command={command} />}
      <span hidden id={`${id}-code`}>
        {beginning}
      </span>
      <IconButton
        id={id}
        aria-labelledby={`${id} ${id}-code`}
        label={translate(isCopied ? 'action.copied' : 'action.copy')}
        icon={isCopied ? <CheckIcon size={14} /> : <CopyIcon size={14} />}
        data-size="compact"
        data-code-copy=""
        data-copied={isCopied ? '' : undefined}
        onClick={onCopy}
      />
    </div>
  )
})
