/** The folder in which the conversation works: its files as a tree, and a search in their texts. */
import { type ReactNode, useEffect, useState } from 'react'
import { HOST_CAN } from '#renderer/foundation/page/host.ts'
import { folderBaseName } from '#renderer/foundation/page/paths.ts'
import { useHost } from '#renderer/foundation/state/contexts.ts'
import { useConversationPart } from '#renderer/foundation/state/useConversation.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { useLocale } from '#renderer/foundation/texts/useLocale.tsx'
import { classes } from '#renderer/kit/styled/classes.ts'
import type { EditorPlace } from '#renderer/panes/editor/place.ts'
import { useFilesInView } from '#renderer/panes/editor/useFilesInView.ts'
import { requestPaneFocus } from '#renderer/panes/panel/paneFocus.ts'
import type { PaneProps } from '#renderer/panes/panel/pane.ts'
import { RestingPane } from '#renderer/panes/panel/RestingPane.tsx'
import { setFilesMode, useWorkPane } from '#renderer/shell/stores/workPane.ts'
import styles from './files.module.css'
import { LoadingRows } from './LoadingRows.tsx'
import { SearchPane } from './search/SearchPane.tsx'
import { createFileTree } from './tree/fileTree.ts'
import { TreePane } from './tree/TreePane.tsx'
import { TreeTools } from './tree/TreeTools.tsx'
import { useFileMarks } from './useFileMarks.ts'

export default function FilesPane({ visible }: PaneProps): ReactNode {
  useLocale()
  return (
    <RestingPane visible={visible}>
      <section aria-label={translate('pane.files')} data-pane="files" className={styles.pane}>
        <Files />
      </section>
    </RestingPane>
  )
}

/**
 * Settles first whether there are files to show: a shared conversation or a missing workspace gets
 * a text, and a place not yet known gets loading rows. The hooks stand above these returns because
 * React needs them in the same order at each render.
 */
function Files() {
  const { key, scope, place } = useFilesInView()
  const workspace = useHost(({ state }) => state.workspace)
  // Theirs lie on another computer.
  const isShared = useConversationPart(({ meta }) => meta.conversationId !== null) ?? false
  if (isShared) return <p className={styles.empty}>{translate('files.empty')}</p>
  if (workspace === null) {
    return (
      <p className={styles.empty}>{translate(HOST_CAN.thisComputer ? 'files.no_folder' : 'web.choose_computer')}</p>
    )
  }
  if (!place) return <LoadingRows label={translate('composer.menu_loading')} />
  // Another key mounts everything below afresh, so a tree or a half-typed search doesn't pass from
  // one conversation to the next. If just the place changes under the same key, both stay.
  return <FilesOf key={key} scope={scope} place={place} />
}

function FilesOf({ scope, place }: { scope: string; place: EditorPlace }) {
  // Made on the first render and then kept. A later place doesn't make a second tree; the effect
  // below hands it to this one.
  const [tree] = useState(() => createFileTree(place))
  // Runs after the first render too, with the place the tree already has. What moveTo returns goes
  // to React, which would take a function as the cleanup.
  useEffect(() => tree.moveTo(place), [tree, place])
  const marks = useFileMarks(place.readThread)
  const mode = useWorkPane(({ filesMode }) => filesMode)
  // A place without a folder gives folderBaseName an empty text instead of null.
  const label = translate('files.tree', { name: folderBaseName(place.folder ?? '') })
  return (
    <>
      <div className={styles.bar}>
        <ModeSwitch mode={mode} />
        <span className="space" />
        {mode === 'tree' && <TreeTools tree={tree} place={place} scope={scope} label={label} />}
      </div>
      {/* Each keeps what was typed in it while the other one shows. */}
      <RestingPane visible={mode === 'tree'}>
        <TreePane tree={tree} place={place} scope={scope} label={label} marks={marks} />
      </RestingPane>
      <RestingPane visible={mode === 'search'}>
        <SearchPane place={place} scope={scope} marks={marks} />
      </RestingPane>
    </>
  )
}

/**
 * Keeps no state of its own: the mode is in the work pane's store, so the switch follows when
 * something else changes it.
 */
function ModeSwitch({ mode }: { mode: 'tree' | 'search' }) {
  return (
    // biome-ignore lint/a11y/useSemanticElements: a group of buttons, not of fields
    <div role="group" className={classes.modes} aria-label={translate('files.mode')}>
      <button type="button" data-ring="inside" aria-pressed={mode === 'tree'} onClick={() => setFilesMode('tree')}>
        {translate('files.mode_tree')}
      </button>
      <button
        type="button"
        data-ring="inside"
        aria-pressed={mode === 'search'}
        onClick={() => {
          // The mode comes first, so the search is on its way to being shown when the focus is
          // asked for. SearchPane answers for 'files' by selecting its query.
          setFilesMode('search')
          requestPaneFocus('files')
        }}
      >
        {translate('files.mode_search')}
      </button>
    </div>
  )
}
