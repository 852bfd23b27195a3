/*
 * Draws the line under a file: cursor and language, whether it is saved, and buttons for its
 * changes, for reverting and for saving. It also holds the revert and the return of focus that the
 * notices above it share. Each button that settles something first asks for the focus to go to the
 * editor, then does its work.
 */
import { type ReactNode, useState } from 'react'
import { useStore } from 'zustand'
import { languageLabel, resolveLanguageId } from '#renderer/content/editor/languages.ts'
import { useApp } from '#renderer/foundation/state/contexts.ts'
import { formatNumber } from '#renderer/foundation/texts/formats.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { Button, IconButton } from '#renderer/kit/button/Buttons.tsx'
import { GitCompareIcon, UndoIcon } from '#renderer/kit/icons/icons.ts'
import { useToastManager } from '#renderer/kit/toast/toastManager.ts'
import { useOpenReview } from '#renderer/panes/overview/useOpenReview.ts'
import { requestPaneFocus } from '#renderer/panes/panel/paneFocus.ts'
import styles from './editor.module.css'
import type { EditorFileState, OpenFile } from './openFile.ts'

interface FileFootProps {
  file: OpenFile
  state: EditorFileState
  isDirty: boolean
  isText: boolean
  readOnly: boolean
}

export function FileFoot({ file, state, isDirty, isText, readOnly }: FileFootProps): ReactNode {
  const { path } = file
  const { status, rival } = state
  const openReview = useOpenReview()
  // While the changes aren't known, the file counts as unchanged, and the button that shows them
  // stays away.
  const isChanged = useApp(({ changes }) => changes?.files.some((one) => one.path === path) ?? false)
  const revertToDisk = useRevertToDisk(file)

  // An image without changes has nothing to tell here. The hooks stand above this return because
  // they must run at each draw.
  if (!isText && !isChanged) return null
  // With a rival or a conflict the choice belongs to the notices, and a plain save here would pass
  // it by. An unconfirmed save leaves the revert button but takes away the save button.
  const canSave = isDirty && !readOnly && !rival && status !== 'conflict'
  return (
    <footer className={styles.foot}>
      {isText && <Facts file={file} />}
      <span className="space" />
      <span role="status" className={styles.state}>
        {isDirty ? translate('editor.unsaved') : status === 'saved' && translate('editor.saved')}
      </span>
      {isChanged && openReview && (
        <IconButton
          data-size="compact"
          label={translate('menu.show_changes')}
          icon={<GitCompareIcon size={14} />}
          onClick={() => openReview(path)}
        />
      )}
      {canSave && (
        <IconButton
          data-size="compact"
          label={translate('editor.revert_to_disk')}
          icon={<UndoIcon size={14} />}
          disabled={revertToDisk.isBusy}
          onClick={revertToDisk.run}
        />
      )}
      {canSave && status !== 'unconfirmed' && (
        <Button
          variant="primary"
          loading={status === 'saving'}
          onClick={() => {
            // Comes before the save: once the file is no longer dirty this button is gone, and the
            // focus would be lost with it.
            goOnWriting()
            void file.save()
          }}
        >
          {translate('editor.save')}
        </Button>
      )}
    </footer>
  )
}

/**
 * Listens to the cursor's spot by itself, so that a moving cursor redraws these words and not the
 * whole foot.
 */
function Facts({ file }: { file: OpenFile }) {
  const { line, column, indent } = useStore(file.spot)
  // The count handed to either text is the indent's size.
  const indented = indent.kind === 'tabs' ? 'editor.indent_tabs' : 'editor.indent_spaces'
  const language = resolveLanguageId(file.path)
  return (
    <span className={styles.facts}>
      <span>{translate('editor.cursor_position', { line: formatNumber(line), col: formatNumber(column) })}</span>
      <span>{translate(indented, { count: indent.size })}</span>
      <span>{language === 'plaintext' ? translate('editor.plain_text') : languageLabel(language)}</span>
    </span>
  )
}

/** These buttons go with what they settle, and the person goes on in the text. */
export const goOnWriting = (): void => requestPaneFocus('editor')

/** Back to what stands on disk. In the editor that is one change, and can be undone. */
export function useRevertToDisk(file: OpenFile) {
  const toasts = useToastManager()
  // Belongs to the component that calls the hook, so the foot and a notice each show only the work
  // they began.
  const [isBusy, setBusy] = useState(false)
  return {
    isBusy,
    async run() {
      goOnWriting()
      setBusy(true)
      // False means that the text on disk wasn't taken over, and a toast says so; success needs no
      // words, as the editor shows it.
      const isTaken = await file.revertToDisk()
      setBusy(false)
      if (!isTaken) toasts.add({ title: translate('editor.revert_failed'), data: { tone: 'error' } })
    },
  }
}
