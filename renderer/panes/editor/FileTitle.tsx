/*
 * Draws the heading above an opened file: its path with the base name set apart, the line number
 * if there is one, and the buttons that act on the file. The number comes from the work pane's
 * store, while the line whose origin is asked for is read from the file's own spot at the click.
 * Pinning goes through the same store that the tabs use, so heading and tab agree on what is still
 * a preview.
 */
import type { ReactNode } from 'react'
import { copyText } from '#renderer/foundation/page/copyText.ts'
import { formatNumber } from '#renderer/foundation/texts/formats.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { fileBaseName } from '#renderer/foundation/thread/tools.ts'
import { IconButton } from '#renderer/kit/button/Buttons.tsx'
import { CopyIcon, PersonSearchIcon, PinIcon } from '#renderer/kit/icons/icons.ts'
import { useToastManager } from '#renderer/kit/toast/toastManager.ts'
import { pinEditorTab, useEditorTabPinned } from '#renderer/panes/drafts/editorTabs.ts'
import { askLineOrigin } from '#renderer/review/provenance/asked.ts'
import { useWorkPane } from '#renderer/shell/stores/workPane.ts'
import styles from './editor.module.css'
import type { OpenFile } from './openFile.ts'
import { useIsDirty } from './TabStrip.tsx'

interface FileTitleProps {
  file: OpenFile
  scope: string
  isPreview: boolean
  isText: boolean
}

export function FileTitle({ file, scope, isPreview, isText }: FileTitleProps): ReactNode {
  const { path } = file
  const line = useWorkPane(({ editorLine }) => editorLine)
  const isDirty = useIsDirty(file)
  const isPinned = useEditorTabPinned(scope, path)
  // The markup cuts the path by the length of this name, so the name must be the end of the path:
  // for src/a.ts it has 4 characters, and what is left in front is src/.
  const name = fileBaseName(path)
  const toasts = useToastManager()
  return (
    <header className={styles.title} data-text={isText ? '' : undefined}>
      <span className={styles.path} title={path}>
        <span>{path.slice(0, path.length - name.length)}</span>
        <strong>{name}</strong>
        {line !== null && <span>:{formatNumber(line)}</span>}
      </span>
      <span className="space" />
      {isPreview && !isPinned && !isDirty && (
        <IconButton
          data-size="compact"
          label={translate('editor.pin_tab')}
          icon={<PinIcon size={14} />}
          onClick={() => pinEditorTab(scope, path)}
        />
      )}
      <span className={styles.later}>
        <IconButton
          data-size="compact"
          label={translate('menu.copy_path')}
          icon={<CopyIcon size={14} />}
          onClick={() => toasts.add({ title: translate(copyText(path) ? 'action.copied' : 'actions.not_done') })}
        />
        {isText && (
          <IconButton
            data-size="compact"
            label={translate('provenance.who_wrote')}
            icon={<PersonSearchIcon size={14} />}
            onClick={() => {
              // Read at the click and not subscribed to, so a moving cursor doesn't render the
              // heading again. This line hides the outer one, which may be null.
              const { line } = file.spot.getState()
              askLineOrigin({ path, line, text: file.text()?.split(/\r\n?|\n/, line)[line - 1] ?? '' })
            }}
          />
        )}
      </span>
    </header>
  )
}
