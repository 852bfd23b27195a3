/*
 * Draws code as a card with a header, a body of numbered lines, a context menu and, when folded, a
 * footer that opens it. One line count, taken from the text without its last line feed, decides on
 * folding, the sticky header and the numbering. The header actions and the footer share one fold
 * state, while the header actions and the context menu share wrapping and copying. The language
 * word behind the fence goes both to the highlighter and to the check for a shell command, whose
 * result also changes how the lines are drawn.
 */
import { memo, type ReactNode, useCallback, useRef, useState } from 'react'
import { resolveLanguage } from '#renderer/content/highlight/highlight.ts'
import { useHighlight } from '#renderer/content/highlight/useHighlight.ts'
import { useComposer } from '#renderer/foundation/kept/composer.ts'
import { joinClasses } from '#renderer/foundation/page/joinClasses.ts'
import { isMac } from '#renderer/foundation/state/shared/platform.ts'
import { translate, translatePlural } from '#renderer/foundation/texts/texts.ts'
import { useLocale } from '#renderer/foundation/texts/useLocale.tsx'
import { ChevronDownIcon } from '#renderer/kit/icons/icons.ts'
import { ContextMenu, MenuCheckboxItem, MenuDivider, MenuItem, Submenu } from '#renderer/kit/menu/Menu.tsx'
import { fenced } from '#renderer/shell/pieces/quotes.ts'
import { copyAloud, useCopied } from '#renderer/shell/pieces/useCopied.ts'
import { shellCommandFromFence } from '#renderer/shell/stores/shellCommand.ts'
import { CodeActions } from './CodeActions.tsx'
import { CodeLines } from './CodeLines.tsx'
import styles from './code.module.css'

/** A finished block of so many lines begins folded. */
const foldsFrom = 28
/** So many lines show of a folded block; from so many on, the header stays in view. */
const foldedLines = 16

export interface CodeBlockProps {
  code: string
  /** The word behind the fence. */
  lang?: string
  streaming?: boolean
}

export const CodeBlock = memo(function CodeBlock({ code, lang, streaming = false }: CodeBlockProps): ReactNode {
  useLocale()
  const [wraps, setWraps] = useState(false)
  const [isExpanded, setExpanded] = useState(false)
  const { copiedAny: isCopied, copy } = useCopied(code)
  const header = useRef<HTMLDivElement>(null)
  const body = useRef<HTMLPreElement>(null)

  // What somebody reads above the end of a transcript doesn't fold under them when the message ends.
  const [wasStreaming, noteStreaming] = useState(streaming)
  // Setting state during render makes React start this component over before it draws the
  // children, so a block that has just ended isn't first shown folded. Noting the new value is
  // what keeps this from looping.
  if (wasStreaming !== streaming) {
    noteStreaming(streaming)
    // Only a channel that isn't following its end matches. Elsewhere closest gives null, and a
    // finished block of 28 lines or more folds as usual.
    if (!streaming && header.current?.closest('[data-ocean-channel]:not([data-following])')) setExpanded(true)
  }

  // A last line feed ends a line and doesn't begin another: "a\nb\n" counts as two lines. Just one
  // is taken off, so blank lines before it still count.
  const text = code.endsWith('\n') ? code.slice(0, -1) : code
  // The whole text is highlighted even when the block is folded. Its result is matched with the
  // lines by index, so both must come from this same text.
  const highlighted = useHighlight(text, resolveLanguage(lang), streaming)
  const lines = text.split('\n')
  // Splitting an empty string still gives one empty line, so the count has to ask the text itself.
  const count = text ? lines.length : 0
  const isCollapsible = !streaming && count >= foldsFrom
  const isCollapsed = isCollapsible && !isExpanded
  // Null means that this can't be run. Otherwise the body is marked as runnable and CodeLines
  // spells out unseen characters.
  const command = shellCommandFromFence(code, lang)
  const seeAll = translate('sessions.see_all', { n: count })
  const numbered = count > 0 ? 'true' : undefined

  // The empty dependency list holds because only refs and a state setter are used, and these stay
  // the same between renders.
  const expandFromHeader = useCallback((expands: boolean) => {
    // Folded from far below its beginning, the block would end up above the view, with the button that has the focus.
    const lineOne = body.current?.getBoundingClientRect().top ?? 0
    // At rest the body lies below the header. Its top can be higher only when the header is stuck:
    // with the header at 0 and the body at -1960, the card is scrolled to its start first and then
    // folded.
    const hasScrolledPast = lineOne < (header.current?.getBoundingClientRect().top ?? 0)
    if (hasScrolledPast) header.current?.parentElement?.scrollIntoView({ block: 'start', behavior: 'instant' })
    setExpanded(expands)
  }, [])

  function expandFromFooter() {
    setExpanded(true)
    // The footer goes, and may have had the focus.
    body.current?.focus({ preventScroll: true })
  }

  return (
    <div className={joinClasses('card', styles.code)} data-code-block="" data-collapsed={flag(isCollapsed)}>
      <div
        ref={header}
        className={styles.header}
        data-code-header=""
        data-sticky={flag(!isCollapsed && count >= foldedLines)}
      >
        <div className={styles.bar}>
          {lang && (
            <span className={styles.language} data-code-lang="">
              {lang}
            </span>
          )}
          {count > 0 && <span data-code-lines="">{translatePlural('composer.pasted_lines', count)}</span>}
          <CodeActions
            wraps={wraps}
            onWrap={setWraps}
            seeAll={isCollapsible ? seeAll : null}
            isExpanded={isExpanded}
            onExpand={expandFromHeader}
            command={command}
            beginning={lines[0]!.trim().slice(0, 40)}
            isCopied={isCopied}
            onCopy={copy}
          />
        </div>
      </div>
      <ContextMenu
        menu={<CodeMenu markdown={() => fenced(text, lang)} wraps={wraps} onWrap={setWraps} onCopy={copy} />}
      >
        <pre
          ref={body}
          // biome-ignore lint/a11y/noNoninteractiveTabindex: it scrolls, and has a menu
          tabIndex={0}
          className={styles.body}
          data-ring="inside"
          data-wrap={flag(wraps)}
          data-runnable={flag(command !== null)}
          data-line-numbers={numbered}
        >
          <code data-line-numbers={numbered} data-digits={String(count).length}>
            <CodeLines
              lines={isCollapsed ? lines.slice(0, foldedLines) : lines}
              highlighted={highlighted}
              isCommand={command !== null}
            />
          </code>
        </pre>
      </ContextMenu>
      {isCollapsed && (
        <button
          type="button"
          className={styles.footer}
          data-ring="inside"
          data-code-expand-footer=""
          onClick={expandFromFooter}
        >
          <ChevronDownIcon size={14} />
          {seeAll}
        </button>
      )}
    </div>
  )
})

/**
 * An empty string writes the bare attribute and undefined leaves it out. A plain false would be
 * written as "false" on a data attribute, and selectors for its presence would still match.
 */
const flag = (isOn: boolean) => (isOn ? '' : undefined)

interface CodeMenuProps {
  /**
   * A function, so that the fence is built only when somebody quotes or copies, not on each
   * render.
   */
  markdown(): string
  wraps: boolean
  onWrap(wraps: boolean): void
  /**
   * The same copy that the header uses, so the header's button reports it too. The Markdown item
   * goes through copyAloud instead.
   */
  onCopy(): void
}

function CodeMenu({ markdown, wraps, onWrap, onCopy }: CodeMenuProps) {
  const composer = useComposer()
  // The blank line at the end keeps what is typed next out of the quoted block. Without a composer
  // the item isn't offered at all.
  const quote = () => composer?.insert(`${markdown()}\n\n`)
  return (
    <>
      {composer && <MenuItem label={translate('action.quote')} shortcut="Q" onClick={quote} />}
      <MenuCheckboxItem label={translate('action.wrap_lines')} shortcut="W" checked={wraps} onCheckedChange={onWrap} />
      <MenuDivider />
      <Submenu label={translate('action.copy')} shortcut="C">
        <MenuItem label={translate('copy.code')} shortcut={isMac ? '⌘C' : 'Ctrl+C'} onClick={onCopy} />
        <MenuItem label={translate('copy.markdown')} shortcut="M" onClick={() => copyAloud(markdown())} />
      </Submenu>
    </>
  )
}
