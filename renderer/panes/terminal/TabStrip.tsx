/*
 * Draws the row of tabs with the buttons that act on the terminals. It holds no tabs itself:
 * selecting, closing, opening and splitting go back to the pane through callbacks, while find and
 * clear go straight to the controls of the focused screen. A null callback takes its button away.
 * The one thing loaded here is the list of profiles, which adds a menu beside the button for a new
 * shell.
 */
import { type ReactNode, useEffect, useState } from 'react'
import type { TerminalProfile } from '#core/records/terminals.ts'
import { useHost } from '#renderer/foundation/state/contexts.ts'
import { isMac } from '#renderer/foundation/state/shared/platform.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { IconButton } from '#renderer/kit/button/Buttons.tsx'
import {
  ChevronDownIcon,
  CloseIcon,
  EraserIcon,
  PlusIcon,
  SearchIcon,
  SideBySideIcon,
} from '#renderer/kit/icons/icons.ts'
import { ContextMenu, Menu, MenuItem } from '#renderer/kit/menu/Menu.tsx'
import { classes } from '#renderer/kit/styled/classes.ts'
import type { ScreenControls } from './screen/TerminalScreen.tsx'
import type { TerminalTab } from './tabs.ts'
import { profileName } from './tabs.ts'
import styles from './terminal.module.css'

interface TabStripProps {
  tabs: readonly TerminalTab[]
  /**
   * Key of the tab whose screen has the focus in the split. Null hides find and clear, as they
   * would have nothing to act on.
   */
  focused: string | null
  /** The other half of a split. */
  beside: string | null
  onSelect(tab: TerminalTab): void
  onClose(tab: TerminalTab): void
  /** Null where no shell can be opened. */
  onNew: ((profile?: TerminalProfile) => void) | null
  /**
   * One callback both splits and unsplits; the button's label and pressed state follow from
   * whether another half shows.
   */
  onSplit: (() => void) | null
  /**
   * Undefined until the focused screen has registered, and then find and clear do nothing.
   */
  controls: ScreenControls | undefined
}

export function TabStrip({
  tabs,
  focused,
  beside,
  onSelect,
  onClose,
  onNew,
  onSplit,
  controls,
}: TabStripProps): ReactNode {
  const small = { 'data-size': 'compact' }
  return (
    <div className={styles.strip}>
      {/* biome-ignore lint/a11y/useSemanticElements: with each new tab a fieldset would scroll back to its beginning */}
      <div role="group" aria-label={translate('pane.terminal')} className={classes.leaves}>
        {tabs.map((tab) => (
          <Tab
            key={tab.key}
            tab={tab}
            isFocused={tab.key === focused}
            isBeside={tab.key === beside}
            onSelect={() => onSelect(tab)}
            onClose={() => onClose(tab)}
          />
        ))}
      </div>
      <span className="space" />
      {onNew && (
        <IconButton
          {...small}
          data-terminal-new=""
          label={translate('terminal.new')}
          icon={<PlusIcon size={16} />}
          onClick={() => onNew()}
        />
      )}
      {onNew && <Profiles onChoose={onNew} />}
      {focused !== null && (
        <>
          <IconButton
            {...small}
            label={translate('terminal.find')}
            shortcut={isMac ? '⌘F' : undefined}
            icon={<SearchIcon size={16} />}
            onClick={() => controls?.find()}
          />
          <IconButton
            {...small}
            label={translate('terminal.clear')}
            icon={<EraserIcon size={16} />}
            onClick={() => controls?.clear()}
          />
        </>
      )}
      {onSplit && (
        <IconButton
          {...small}
          label={translate(beside === null ? 'terminal.split_right' : 'terminal.unsplit')}
          aria-pressed={beside !== null}
          icon={<SideBySideIcon size={16} />}
          onClick={onSplit}
        />
      )}
    </div>
  )
}

interface TabProps {
  tab: TerminalTab
  isFocused: boolean
  isBeside: boolean
  onSelect(): void
  onClose(): void
}

/**
 * The close button and the context menu are there for local terminals alone; an engine tab can be
 * selected but not closed from here.
 */
function Tab({ tab, isFocused, isBeside, onSelect, onClose }: TabProps) {
  const { name, engine } = tab
  // Any loss other than a missing terminal is marked as a reset, and without a loss the attribute
  // is absent.
  const lost = engine?.lost
  const leaf = (
    <span
      className={classes.leaf}
      data-current={isFocused ? '' : undefined}
      data-visible={isBeside ? '' : undefined}
      data-lost={lost ? (lost === 'missing' ? 'missing' : 'reset') : undefined}
    >
      <button
        type="button"
        aria-pressed={isFocused}
        title={name}
        data-ring="inside"
        data-terminal-tab={tab.key}
        ref={isFocused ? showTab : undefined}
        onClick={onSelect}
      >
        <span className="cut">{name}</span>
      </button>
      {tab.local && (
        <button
          type="button"
          aria-label={`${translate('terminal.close')}: ${name}`}
          data-ring="inside"
          className={classes.shut}
          onClick={onClose}
        >
          <CloseIcon size={12} />
        </button>
      )}
    </span>
  )
  if (!tab.local) return leaf
  // Waits for the next frame, so the menu's own click handling is over before the close begins,
  // which may open a dialog or move the focus.
  const close = () => requestAnimationFrame(onClose)
  return (
    <ContextMenu menu={<MenuItem label={translate('terminal.close')} tone="danger" onClick={close} />}>
      {leaf}
    </ContextMenu>
  )
}

/** With its button to close. */
const showTab = (tab: HTMLElement | null) => tab?.parentElement?.scrollIntoView({ block: 'nearest', inline: 'nearest' })

/** Other computers and systems, where the person has set some up. */
function Profiles({ onChoose }: { onChoose(profile: TerminalProfile): void }) {
  // Undefined where the host offers no terminals. The optional call below then skips the whole
  // chain, and the list stays empty.
  const terminal = useHost(({ api }) => api.terminal)
  const [profiles, setProfiles] = useState<readonly TerminalProfile[]>([])
  useEffect(() => {
    // Set on cleanup, so an answer for an earlier host object can't replace the newer list.
    let isOver = false
    void terminal
      ?.profiles()
      .catch(() => [])
      .then((found) => {
        if (!isOver) setProfiles(found)
      })
    return () => {
      isOver = true
    }
  }, [terminal])
  // Also covers the time before the list has come and a list that failed, since a failure is
  // turned into an empty one. The plain button for a new shell works meanwhile.
  if (profiles.length === 0) return null
  const label = translate('overview.environment')
  const trigger = <IconButton data-size="compact" label={label} icon={<ChevronDownIcon size={14} />} />
  return (
    <Menu align="end" trigger={trigger}>
      {profiles.map((profile) => (
        <MenuItem key={profileName(profile)} label={profileName(profile)} onClick={() => onChoose(profile)} />
      ))}
    </Menu>
  )
}
