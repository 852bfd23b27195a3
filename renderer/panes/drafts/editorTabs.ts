/**
 * Which tabs of the editor stay. What the person opens does. What the agent opens while it is being followed takes turns
 * in one tab, until the person pins that or types into it.
 */
import { useSyncExternalStore } from 'react'

interface EditorTabState {
  preview: string | null
  pinned: Set<string>
  /** It has been open before. */
  known: Set<string>
}

const scopes = new Map<string, EditorTabState>()
const listeners = new Set<() => void>()

function subscribe(listener: () => void) {
  listeners.add(listener)
  return () => void listeners.delete(listener)
}

function tabsOf(scope: string): EditorTabState {
  const tabs = scopes.get(scope) ?? { preview: null, pinned: new Set(), known: new Set() }
  scopes.set(scope, tabs)
  return tabs
}

/** Tells everybody if `change` has changed something. */
function changing<Result>(scope: string, change: (tabs: EditorTabState) => Result): Result {
  const tabs = tabsOf(scope)
  const told = () => JSON.stringify([tabs.preview, [...tabs.pinned], [...tabs.known]])
  const before = told()
  const result = change(tabs)
  if (told() !== before) for (const listener of [...listeners]) listener()
  return result
}

export const editorPreviewTab = (scope: string): string | null => scopes.get(scope)?.preview ?? null
export const usePreviewEditorTab = (scope: string): string | null =>
  useSyncExternalStore(subscribe, () => editorPreviewTab(scope))

export const isEditorTabPinned = (scope: string, path: string): boolean => scopes.get(scope)?.pinned.has(path) ?? false
export const useEditorTabPinned = (scope: string, path: string): boolean =>
  useSyncExternalStore(subscribe, () => isEditorTabPinned(scope, path))

function pin(tabs: EditorTabState, path: string) {
  tabs.pinned.add(path)
  if (tabs.preview === path) tabs.preview = null
}

export const pinEditorTab = (scope: string, path: string): void => changing(scope, (tabs) => pin(tabs, path))

export const forgetEditorTab = (scope: string, path: string): void =>
  changing(scope, (tabs) => {
    tabs.pinned.delete(path)
    tabs.known.delete(path)
    if (tabs.preview === path) tabs.preview = null
  })

interface OpenTabs {
  open: readonly string[]
  active: string | null
  /** The agent is being followed: it has opened what is new. */
  following: boolean
  isDirty(path: string): boolean
}

/** The editor asks whenever its tabs have changed, and closes the one that is to go. */
export const reconcileEditorTabs = (scope: string, { open, active, following, isDirty }: OpenTabs) =>
  changing(scope, (tabs) => {
    const isOpen = (path: string | null) => path !== null && open.includes(path)
    for (const paths of [tabs.known, tabs.pinned]) for (const path of paths) if (!isOpen(path)) paths.delete(path)
    if (!isOpen(tabs.preview)) tabs.preview = null

    let evictPath: string | null = null
    const mayGo = (path: string) => !tabs.pinned.has(path) && !isDirty(path)
    if (active !== null && isOpen(active) && !tabs.known.has(active)) {
      if (!following) pin(tabs, active)
      else if (mayGo(active)) {
        if (tabs.preview !== null && tabs.preview !== active && mayGo(tabs.preview)) evictPath = tabs.preview
        tabs.preview = active
      }
    }
    for (const path of open) if (path !== evictPath) tabs.known.add(path)
    if (evictPath !== null) tabs.known.delete(evictPath)
    return { evictPath, previewPath: tabs.preview }
  })
