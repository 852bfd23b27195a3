/** Files of the folder, to read and to write in, beside the conversation. */
import { type ReactNode, useLayoutEffect, useMemo, useRef } from 'react'
import { useStore } from 'zustand'
import { useApp } from '#renderer/foundation/state/contexts.ts'
import { useConversationPart } from '#renderer/foundation/state/useConversation.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { useLocale } from '#renderer/foundation/texts/useLocale.tsx'
import { canWriteWorkspaceFiles } from '#renderer/foundation/workspace/files.ts'
import { usePaneFocus } from '#renderer/panes/panel/paneFocus.ts'
import type { PaneProps } from '#renderer/panes/panel/pane.ts'
import { RestingPane } from '#renderer/panes/panel/RestingPane.tsx'
import { LoadingLines } from '#renderer/review/file/LoadingLines.tsx'
import { CloseDialog } from './CloseDialog.tsx'
import { whyReadOnly } from './editable.ts'
import { FileBody } from './FileBody.tsx'
import { FileFoot } from './FileFoot.tsx'
import { FileNotices } from './FileNotices.tsx'
import { FileTitle } from './FileTitle.tsx'
import styles from './editor.module.css'
import type { OpenFile } from './openFile.ts'
import { createOpenFiles } from './openFiles.ts'
import type { EditorPlace } from './place.ts'
import { TabStrip, useIsDirty } from './TabStrip.tsx'
import { useAskedFocus } from './useAskedFocus.ts'
import { useFilesInView } from './useFilesInView.ts'
import { useFollowedDisk } from './useFollowedDisk.ts'
import { usePaneKeys } from './usePaneKeys.ts'
import { useTabs } from './useTabs.ts'

/**
 * Files is a component of its own so that its hooks run inside RestingPane and not beside it.
 */
export default function EditorPane({ visible }: PaneProps): ReactNode {
  return (
    <RestingPane visible={visible}>
      <Files />
    </RestingPane>
  )
}

/**
 * Settles whether there is anything to edit. A shared conversation gets the empty text even if a
 * place is known; without a place, loading lines stand in until there is one.
 */
function Files() {
  useLocale()
  const { key, scope, place } = useFilesInView()
  // Theirs lie on another computer.
  const isShared = useConversationPart(({ meta }) => meta.conversationId !== null) ?? false
  // A new key mounts the pane afresh, so that no tabs, open files or half-finished dialog carry
  // over from one place to another.
  if (place && !isShared) return <ScopedEditorPane key={key} scope={scope} place={place} />
  return (
    <section aria-label={translate('pane.editor')} data-pane="editor" className={styles.pane}>
      {isShared ? <p className={styles.empty}>{translate('editor.empty')}</p> : <LoadingLines />}
    </section>
  )
}

/**
 * Joins the open files with the tabs: the tabs say which path is in front, and files.of turns that
 * into the file which the keys, the followed disk and the drawing all share.
 */
function ScopedEditorPane({ scope, place }: { scope: string; place: EditorPlace }) {
  const files = useOpenFiles(place)
  const tabs = useTabs(scope, place, files)
  // Null when no tab is in front. The hooks below still run then, as hooks must, and have to cope
  // with it.
  const file = tabs.path === null ? null : files.of(tabs.path)
  // The section has a tabIndex of -1, so code can focus it although the Tab key passes it by.
  const pane = useRef<HTMLElement>(null)
  useFollowedDisk(file)
  useAskedFocus()
  // After the last tab the keyboard stays in the pane.
  usePaneFocus('editor', file === null, () => pane.current?.focus())
  // Both keys do nothing while no file is in front. Closing goes by way of the tabs' request, the
  // same tabs whose closing path opens CloseDialog.
  usePaneKeys(pane, {
    save: () => void file?.save(),
    close: () => file && tabs.requestCloseTab(file.path),
  })
  return (
    <section ref={pane} tabIndex={-1} aria-label={translate('pane.editor')} data-pane="editor" className={styles.pane}>
      {tabs.paths.length > 0 && <TabStrip tabs={tabs} files={files} scope={scope} />}
      {file ? (
        <Current key={file.path} file={file} place={place} scope={scope} isPreview={file.path === tabs.preview} />
      ) : (
        <p className={styles.empty}>{translate('editor.empty')}</p>
      )}
      <CloseDialog tabs={tabs} canSave={canWriteWorkspaceFiles({ ...place, isShared: false })} />
    </section>
  )
}

/**
 * Keeps one set of open files for as long as the api, the person, the folder and refreshChanges
 * stay the same. If another part of the place changes, the set is kept and only told of it, so
 * that what is open isn't read anew.
 */
function useOpenFiles(place: EditorPlace) {
  const refreshChanges = useApp(({ refreshChanges }) => refreshChanges)
  const { api, person, folder } = place
  // biome-ignore lint/correctness/useExhaustiveDependencies: they stay open wherever else the place changes
  const files = useMemo(
    () => createOpenFiles(place, () => void refreshChanges()),
    [api, person, folder, refreshChanges],
  )
  // A layout effect runs before the browser paints, so the files know their new place before the
  // person can act on what is drawn. It also runs after the first draw, with the place they were
  // created with.
  useLayoutEffect(() => files.moveTo(place), [files, place])
  return files
}

interface CurrentProps {
  file: OpenFile
  place: EditorPlace
  scope: string
  isPreview: boolean
}

/**
 * Drawn with the path as its key, so each file starts with fresh component state. What has to
 * outlast a change of tabs lies in the file's own stores.
 */
function Current({ file, place, scope, isPreview }: CurrentProps) {
  const state = useStore(file.state)
  const isDirty = useIsDirty(file)
  // Null means that one can write. Body and foot need only know whether there is a reason; the
  // notices put it into words, and get it for text alone, since a preview has no writing to
  // explain.
  const reason = whyReadOnly(state, place, isDirty)
  // disk is null until something has been read and 'failed' if that went wrong; only after both
  // are ruled out does it have a kind.
  const isText = state.disk !== null && state.disk !== 'failed' && state.disk.kind === 'text'
  return (
    <>
      <FileTitle file={file} scope={scope} isPreview={isPreview} isText={isText} />
      <FileBody file={file} disk={state.disk} readOnly={reason !== null} />
      <FileNotices file={file} state={state} isDirty={isDirty} reason={isText ? reason : null} />
      <FileFoot file={file} state={state} isDirty={isDirty} isText={isText} readOnly={reason !== null} />
    </>
  )
}
