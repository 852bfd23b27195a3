/** Shells beside the conversation: the person's own, and those in which the agent's commands run. */
import { type ReactNode, useRef, useState } from 'react'
import type { TerminalProfile } from '#core/records/terminals.ts'
import { useApp } from '#renderer/foundation/state/contexts.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { useLocale } from '#renderer/foundation/texts/useLocale.tsx'
import { showWhenHandsAreFree } from '#renderer/panes/panel/handsFree.ts'
import type { PaneProps } from '#renderer/panes/panel/pane.ts'
import { RestingPane } from '#renderer/panes/panel/RestingPane.tsx'
import { WorkPaneStore } from '#renderer/shell/stores/workPane.ts'
import { EmptyPane } from './EmptyPane.tsx'
import { EndShellDialog } from './screen/EndShellDialog.tsx'
import type { ScreenControls } from './screen/TerminalScreen.tsx'
import { focusedTab, normalizeSplit, splitWith, unsplit } from './split.ts'
import { SplitScreens } from './SplitScreens.tsx'
import { engineKey, type TerminalTab, tabsOf } from './tabs.ts'
import { TabStrip } from './TabStrip.tsx'
import styles from './terminal.module.css'
import { useEngineTabs } from './useEngineTabs.ts'
import { useCommands, useFirstShell, useWantedFocus } from './useComing.ts'
import { useLocalPlace, useLocalTabs } from './useLocalTabs.ts'

/**
 * Ties the local tabs and the engine's tabs into one list and one split, and passes them to the
 * strip and the screens.
 */
export default function TerminalPane({ visible }: PaneProps): ReactNode {
  useLocale()
  const { tabs: local, state } = useLocalTabs()
  const place = useLocalPlace()
  // The split is read from the store inside the callback, because it may run well after this
  // render, once the person's hands are free.
  const engine = useEngineTabs(visible, ({ id }) => {
    // Who follows the agent sees what it has just begun.
    const show = () => local.setSplit({ ...local.store.getState().split, primary: engineKey(id), side: 'primary' })
    if (WorkPaneStore.getState().followAgent) showWhenHandsAreFree(show)
  })
  // What the mounted screens have registered, by tab key. The strip and the wish for focus look up
  // the focused one here.
  const [controls, setControls] = useState<Readonly<Record<string, ScreenControls | undefined>>>({})
  const pane = useRef<HTMLElement>(null)
  const refreshChanges = useApp(({ refreshChanges }) => refreshChanges)
  const [closing, setClosing] = useState<string | null>(null)

  // Where local shells aren't allowed, those in the store are left out, so the tabs are the
  // engine's alone.
  const tabs = tabsOf(place.isAllowed ? (state.terminals ?? []) : [], engine.tabs, state.titles)
  const keys = tabs.map(({ key }) => key)
  // The stored split may name tabs that are gone. Everything below uses this one, fitted to the
  // tabs that exist now.
  const split = normalizeSplit(state.split, keys)
  const focused = focusedTab(split)
  // A host that has answered that terminals are unavailable counts as unable to open, which also
  // takes away the button for a new shell.
  const canOpen = place.canOpen && state.problem !== 'unavailable'

  // Emptiness counts once the engine's tabs are ready; before that, an empty list may just be one
  // that hasn't come.
  const begins = { ...{ local, state, place, canOpen, visible }, isEmpty: tabs.length === 0 && engine.isReady }
  useCommands(begins)
  useFirstShell(begins)
  useWantedFocus(local, state.wanted, focused, focused === null ? undefined : controls[focused])

  // Stores the fitted split first, since selecting works on the stored one and could otherwise
  // start from keys that no longer exist.
  function select(key: string) {
    engine.forgetRestart()
    local.setSplit(split)
    local.select(key)
  }
  // Answers whether the shell has ended. The dialog goes away first, and a failed close leaves the
  // tabs as they were.
  async function close(id: string) {
    setClosing(null)
    if (!(await local.close(id))) return false
    // These keys are from the render that began the close, so the closed one is still among them.
    // The split is read anew from the store, which has already dropped it.
    const left = keys.filter((key) => key !== `local:${id}`)
    const next = focusedTab(normalizeSplit(local.store.getState().split, left))
    // Moves the focus to the tab that remains. With none left it goes to the button for a new
    // shell, if there is one, so that the keyboard isn't left nowhere.
    if (next) local.want(next)
    else pane.current?.querySelector<HTMLElement>('[data-terminal-new]')?.focus()
    return true
  }
  // Asks first while the shell runs; an ended one closes at once. Tabs of the engine have no local
  // terminal and are ignored.
  function askToClose({ local: terminal }: TerminalTab) {
    if (terminal?.running) setClosing(terminal.id)
    else if (terminal) void close(terminal.id)
  }
  function toggleSplit() {
    engine.forgetRestart()
    // The first tab that isn't the primary one. With tabs a, b and c and b as primary, a goes
    // beside it.
    const other = keys.find((key) => key !== split.primary)
    // With a single tab there is nothing to put beside it, so a new shell is opened there. Opening
    // sets the split and the focus itself.
    if (split.secondary === null && other === undefined) return void local.open({ beside: split.primary })
    const next = split.secondary === null ? splitWith(split, other!) : unsplit(split)
    local.setSplit(next)
    // The button shows only with a primary tab, so a focused tab is expected here.
    local.want(focusedTab(next)!)
  }
  // As in selecting, the fitted split is stored first, because the new tab takes its place in the
  // stored one once the shell is open.
  function openNew(profile?: TerminalProfile) {
    local.setSplit(split)
    void local.open({ profile })
  }
  // Null removes the entry. Updating from the previous state lets two screens register in the same
  // pass without losing one another.
  const register = (key: string, made: ScreenControls | null) =>
    setControls(({ [key]: _, ...others }) => (made ? { ...others, [key]: made } : others))

  // True if there is a split to undo, a second tab to show, or a shell that could be opened for
  // the other half.
  const canSplit = split.primary !== null && (split.secondary !== null || tabs.length > 1 || canOpen)
  return (
    <RestingPane visible={visible}>
      <section
        aria-label={translate('pane.terminal')}
        ref={pane}
        data-pane="terminal"
        data-terminal-pane=""
        // Whoever has typed here may have changed any file, and what stands beside it tells of them.
        onBlur={({ currentTarget, relatedTarget }) => {
          // Moving between parts of the pane doesn't count as leaving. When the focus goes nowhere
          // in the page, as when the window loses it, the target is null and the changes are
          // refreshed.
          if (!currentTarget.contains(relatedTarget)) void refreshChanges()
        }}
        className={styles.pane}
      >
        {(canOpen || tabs.length > 1) && (
          <TabStrip
            tabs={tabs}
            focused={focused}
            beside={split.secondary && (split.side === 'primary' ? split.secondary : split.primary)}
            onSelect={({ key }) => select(key)}
            onClose={askToClose}
            onNew={canOpen ? openNew : null}
            onSplit={canSplit ? toggleSplit : null}
            controls={focused === null ? undefined : controls[focused]}
          />
        )}
        {engine.isRestarted && (
          <p role="status" className={styles.note}>
            {translate('terminal.restarted')}
          </p>
        )}
        {engine.problem && tabs.length > 0 && <p className={styles.note}>{translate(engine.problem)}</p>}
        {tabs.length > 0 ? (
          <SplitScreens
            {...{ tabs, split, local, engine, register }}
            onSide={(side) => split.side !== side && local.setSplit({ ...split, side })}
            onClose={askToClose}
            onEnd={close}
          />
        ) : (
          <EmptyPane {...{ local, state, place, engine, canOpen }} />
        )}
        <EndShellDialog
          open={closing !== null}
          onOpenChange={(open) => open || setClosing(null)}
          onConfirm={() => void (closing && close(closing))}
        />
      </section>
    </RestingPane>
  )
}
