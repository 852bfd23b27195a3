/**
 * The two panels beside the conversation, and what the right one shows. A panel gives way when the window gets narrow,
 * and comes back with the room, unless the person has decided otherwise meanwhile.
 */
import { createStore } from 'zustand/vanilla'
import { readPref, writePref } from '#renderer/foundation/kept/prefs.ts'
import { type ConversationPane, isConversationPane } from '#renderer/foundation/routes/routes.ts'
import { closeVuzezAbout } from '#renderer/foundation/slots.ts'
import type { Widths } from './breakpoints.ts'
import { type ViewScope, viewKeys } from './viewScope.ts'

export interface LayoutState extends Widths {
  leftOpen: boolean
  rightOpen: boolean
  /** It was open when the window became too narrow for it. */
  rightParked: boolean
  setLeft(open: boolean): void
  setRight(open: boolean): void
}

export type BrowserMode = 'mine' | 'vuzez'

export interface PaneState {
  pane: ConversationPane
  /** 'mine': the pages that the person opens themselves; 'vuzez': the screen that the agent works on. */
  browserMode: BrowserMode | null
  /** What is reviewed; the review knows what it means. */
  target: unknown
  setPane(pane: ConversationPane): void
  setBrowserMode(mode: BrowserMode | null): void
  setTarget(target: unknown): void
  /** With the panel that it is in. */
  openPane(pane: ConversationPane): void
}

export type WindowLayout = ReturnType<typeof createWindowLayout>

export function createWindowLayout(widths: Widths) {
  let keys = viewKeys(null)
  let hasConversation = false
  /** The right panel opens as soon as there is room. */
  let comesBack = false

  const isRightKept = () => readPref(keys.right) === '1'

  /** A panel that lies over the page, or beside no conversation, is no choice for the next time. */
  function keepRight() {
    const { wide, rightOpen } = layout.getState()
    if (wide && hasConversation) writePref(keys.right, rightOpen ? '1' : null)
  }

  const layout = createStore<LayoutState>((set) => ({
    ...widths,
    leftOpen: widths.medium,
    rightOpen: false,
    rightParked: false,
    setLeft: (leftOpen) => set({ leftOpen }),
    setRight(rightOpen) {
      comesBack = false
      set({ rightOpen, rightParked: false })
      keepRight()
    },
  }))

  const panes = createStore<PaneState>((set, get) => ({
    pane: 'overview',
    browserMode: null,
    target: null,
    setPane(pane) {
      set({ pane })
      writePref(keys.pane, pane === 'overview' ? null : pane)
    },
    setBrowserMode: (browserMode) => set({ browserMode }),
    setTarget: (target) => set({ target }),
    openPane(pane) {
      // The profile would cover what was asked for.
      closeVuzezAbout()
      get().setPane(pane)
      layout.getState().setRight(true)
    },
  }))

  return {
    layout,
    panes,

    setWidths({ wide, medium }: Widths) {
      const before = layout.getState()
      const leftOpen = medium === before.medium ? before.leftOpen : medium
      if (wide === before.wide) return layout.setState({ medium, leftOpen })
      const opens = before.rightOpen || comesBack
      comesBack = !wide && opens
      layout.setState({ wide, medium, leftOpen, rightOpen: wide && opens, rightParked: !wide && before.rightOpen })
      keepRight()
    },

    /** Another folder or person. Whoever `stays` has brought the open conversation along, with all that is beside it. */
    enter(scope: ViewScope, isOpen: boolean, stays: boolean) {
      keys = viewKeys(scope)
      hasConversation = isOpen
      const { wide } = layout.getState()
      if (stays) {
        const { pane } = panes.getState()
        writePref(keys.pane, pane === 'overview' ? null : pane)
        keepRight()
        return
      }
      const opens = isOpen && isRightKept()
      comesBack = opens && !wide
      layout.setState({ rightOpen: opens && wide, rightParked: false })
      const pane = readPref(keys.pane)
      panes.setState({ pane: pane && isConversationPane(pane) ? pane : 'overview', browserMode: null, target: null })
    },

    /** `isFirst`: there was none in this folder before. */
    opened(isFirst: boolean) {
      hasConversation = true
      const { wide, medium } = layout.getState()
      if (isFirst && wide && isRightKept()) layout.setState({ rightOpen: true })
      keepRight()
      if (!medium) layout.setState({ leftOpen: false })
    },

    /** The home page has nothing to give an overview of. */
    closed() {
      hasConversation = false
      if (panes.getState().pane === 'overview') {
        comesBack = false
        layout.setState({ rightOpen: false, rightParked: false })
      }
      if (!layout.getState().medium) layout.setState({ leftOpen: false })
    },
  }
}

export interface PanelModes {
  left: 'inline' | 'overlay' | null
  right: 'inline' | 'overlay' | 'parked' | null
}

/** How the panels are drawn. `rightAllowed` is false while something else covers the conversation. */
export function panelModes(
  { wide, medium, leftOpen, rightOpen, rightParked }: LayoutState,
  rightAllowed: boolean,
): PanelModes {
  const right = rightOpen ? (wide ? 'inline' : 'overlay') : rightParked ? 'parked' : null
  return { left: leftOpen ? (medium ? 'inline' : 'overlay') : null, right: rightAllowed ? right : null }
}
