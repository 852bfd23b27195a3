/*
 * Draws the row of open files, each with a button that selects it and one that closes it, and
 * offers the hook that tells whether a file has unsaved changes. Order, current path and preview
 * path come from tabs, and the file objects are looked up by path. A tab passes for a preview
 * until it is pinned or written in, and writing pins it through an effect. Closing is only
 * requested here, through tabs.
 */
import { type ReactNode, useEffect } from 'react'
import { useStore } from 'zustand'
import { useTextDirection } from '#renderer/foundation/page/direction.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { fileBaseName } from '#renderer/foundation/thread/tools.ts'
import { ToolbarButton, ToolbarRoot } from '#renderer/kit/button/toolbarParts.tsx'
import { CloseIcon } from '#renderer/kit/icons/icons.ts'
import { classes } from '#renderer/kit/styled/classes.ts'
import { pinEditorTab, useEditorTabPinned } from '#renderer/panes/drafts/editorTabs.ts'
import { selectEditorTab } from '#renderer/shell/stores/workPane.ts'
import styles from './editor.module.css'
import type { OpenFile } from './openFile.ts'
import type { OpenFiles } from './openFiles.ts'
import type { Tabs } from './useTabs.ts'

interface TabStripProps {
  tabs: Tabs
  files: OpenFiles
  scope: string
}

export function TabStrip({ tabs, files, scope }: TabStripProps): ReactNode {
  return (
    <div className={styles.strip}>
      {/* No list of tabs: that may hold nothing else, and here is also what closes them. */}
      <ToolbarRoot dir={useTextDirection()} aria-label={translate('editor.tabs')} className={classes.leaves}>
        {tabs.paths.map((path) => (
          <EditorTab
            key={path}
            file={files.of(path)}
            scope={scope}
            isCurrent={path === tabs.path}
            isPreview={path === tabs.preview}
            onClose={() => tabs.requestCloseTab(path)}
          />
        ))}
      </ToolbarRoot>
    </div>
  )
}

interface EditorTabProps {
  file: OpenFile
  scope: string
  isCurrent: boolean
  isPreview: boolean
  onClose(): void
}

/**
 * For data attributes: React leaves one out when it is undefined, but would write false as a word,
 * and a selector for the bare attribute would still match that.
 */
const flag = (on: boolean) => (on ? '' : undefined)

function EditorTab({ file, scope, isCurrent, isPreview, onClose }: EditorTabProps) {
  const { path } = file
  const isDirty = useIsDirty(file)
  const isPinned = useEditorTabPinned(scope, path)
  // Whoever has written in it wants to keep it.
  useEffect(() => {
    // This only pins and never takes a pin back, so the tab stays after the text is saved or
    // undone.
    if (isDirty) pinEditorTab(scope, path)
  }, [isDirty, scope, path])
  // The effect pins only after the render, so isDirty is asked here too; otherwise a tab just
  // written in would show as a preview for a moment longer.
  const isPassing = isPreview && !isPinned && !isDirty
  const name = fileBaseName(path)
  return (
    <span
      className={classes.leaf}
      data-current={flag(isCurrent)}
      data-editor-tab-preview={flag(isPassing)}
      data-editor-tab-pinned={flag(isPinned)}
      data-editor-tab-dirty={flag(isDirty)}
    >
      <ToolbarButton
        aria-pressed={isCurrent}
        title={isPassing ? translate('editor.preview_tab_hint', { path }) : path}
        aria-label={isDirty ? translate('common.pair', { a: name, b: translate('editor.unsaved') }) : undefined}
        data-ring="inside"
        data-editor-tab={path}
        data-active={flag(isCurrent)}
        ref={isCurrent ? showTab : undefined}
        onClick={() => selectEditorTab(path)}
        onDoubleClick={() => pinEditorTab(scope, path)}
      >
        <span className="cut">{name}</span>
      </ToolbarButton>
      <ToolbarButton
        aria-label={translate('editor.close_tab', { name })}
        data-ring="inside"
        data-editor-tab-close={path}
        className={classes.shut}
        onClick={onClose}
      >
        <CloseIcon size={12} />
      </ToolbarButton>
    </span>
  )
}

/**
 * Kept outside the component so that it is the same function at each render: a new one would be
 * called again each time and scroll the strip. React may pass null when the tab goes, and then
 * nothing happens.
 */
const showTab = (tab: HTMLElement | null) => tab?.scrollIntoView({ block: 'nearest', inline: 'nearest' })

/**
 * The selector ignores the draft's state and asks the file itself. Each change of the draft store
 * runs it again, but the component renders only when the answer flips, not at each key.
 */
export const useIsDirty = (file: OpenFile): boolean => useStore(file.draft, () => file.isDirty())
