/** Names of files in a message that open the editor. */
import type { KeyboardEvent, ReactNode } from 'react'
import { joinClasses } from '#renderer/foundation/page/joinClasses.ts'
import { formatNumber } from '#renderer/foundation/texts/formats.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { useLocale } from '#renderer/foundation/texts/useLocale.tsx'
import { Tooltip } from '#renderer/kit/tooltip/Tooltip.tsx'
import { type FileRef, parseCodeFileRef, parseFileHref } from './fileRefs.ts'
import styles from './links.module.css'
import { useFileLinkOpener } from './useOpeners.ts'

/**
 * Both links below share this and differ in the parser they hand in. It answers null when there is
 * no opener or the parser finds no file, and the caller then shows its content without a file
 * link. The hooks run before that return, so their order is the same on each render.
 */
function useFile(text: string, parse: (text: string, folder: string | null) => FileRef | null) {
  useLocale()
  const { workspace, openFile } = useFileLinkOpener()
  const file = openFile && parse(text, workspace)
  if (!file) return null
  const { path, line } = file
  return {
    path,
    line: line ?? undefined,
    hint: line ? translate('editor.jump_line', { path, line: formatNumber(line) }) : path,
    // Passes the line as it was parsed, null included, not the undefined given for the attribute.
    open: () => openFile(path, line),
  }
}

export interface WorkspaceFileLinkProps {
  href: string
  label: ReactNode
  /** Where `href` is no file of the folder. */
  fallback: ReactNode
  className?: string
}

/** It has no address: there is nothing that the browser could follow or drag. */
export function WorkspaceFileLink({ href, label, fallback, className }: WorkspaceFileLinkProps): ReactNode {
  const file = useFile(href, parseFileHref)
  if (!file) return fallback

  // An anchor without an address gets no click from Enter by itself, so the key is handled here.
  // Other keys pass untouched.
  const onKeyDown = (event: KeyboardEvent) => {
    if (event.key !== 'Enter') return
    event.preventDefault()
    file.open()
  }
  return (
    <Tooltip label={file.hint}>
      <a
        role="link"
        tabIndex={0}
        className={joinClasses(styles.link, className)}
        data-workspace-file-link={file.path}
        data-workspace-file-line={file.line}
        // biome-ignore lint/a11y/useValidAnchor: a button wouldn't break across lines with the words around it
        onClick={file.open}
        onKeyDown={onKeyDown}
      >
        {label}
      </a>
    </Tooltip>
  )
}

export function CodeFileLink({ text }: { text: string }): ReactNode {
  const file = useFile(text, parseCodeFileRef)
  if (!file) return <code dir="ltr">{text}</code>
  return (
    <Tooltip label={file.hint}>
      <button
        type="button"
        className={styles.codeFile}
        data-code-file-link={file.path}
        data-code-file-line={file.line}
        onClick={file.open}
      >
        <code dir="ltr">{text}</code>
      </button>
    </Tooltip>
  )
}
