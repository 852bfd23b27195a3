/** The window: sidebar, centre and right panel, and how the sides give way when it narrows. */
import { memo, type ReactNode, useCallback, useEffect, useLayoutEffect, useRef, useState } from 'react'
import { createPortal } from 'react-dom'
import type { PanelImperativeHandle } from 'react-resizable-panels'
import { isFilled } from '#renderer/foundation/slots.ts'
import { useHost, useLayout } from '#renderer/foundation/state/contexts.ts'
import { panelModes } from '#renderer/foundation/state/layout/layout.ts'
import { trackKeyboardInset } from '#renderer/kit/core/page/keyboardInset.ts'
import { TopBanners } from '#renderer/shell/banners/TopBanners.tsx'
import { ShellServices } from '#renderer/shell/notices/ShellServices.tsx'
import {
  EnvironmentsSheetSlot,
  FloatingBridgeSlot,
  OceanSlot,
  RightPanelSlot,
  RoutineDialogsSlot,
  SidebarSlot,
  useIdleArchiver,
  WorkspaceDialogsSlot,
} from '#renderer/shell/slots.ts'
import { useCenterCovered } from '#renderer/shell/stores/center.ts'
import { takePendingShellCommand } from '#renderer/shell/stores/shellCommand.ts'
import { closeVuzezAbout, useVuzezView } from '#renderer/shell/stores/vuzezView.ts'
import { useAccountKey } from './Center.tsx'
import { createDockHost } from './docks.tsx'
import { Drawer } from './Drawer.tsx'
import styles from './frame.module.css'
import { PanelRow } from './PanelRow.tsx'
import { Region } from './Region.tsx'
import { RightPanelHandleContext, RightSide, useShownPane } from './rightPanel.tsx'

interface PanelLayoutProps {
  /** Another page stands in its place. */
  hidden: boolean
  inert: boolean
}

export const PanelLayout = memo(function PanelLayout({ hidden, inert }: PanelLayoutProps): ReactNode {
  const [hosts] = useState(() => ({ left: createDockHost(styles.host), right: createDockHost(styles.host) }))
  const [rightHandle, setRightHandle] = useState<PanelImperativeHandle | null>(null)
  const engineState = useHost(({ state }) => state.engine.state)
  const covered = useCenterCovered()
  const { left, right, drawer, closeDrawer } = usePanels(covered)
  const { wide } = useShownPane()

  // Who comes back from what covers the window comes back to the page, not to a drawer over it.
  useEffect(() => {
    if (hidden && drawer) closeDrawer()
  }, [hidden, drawer, closeDrawer])

  // Once drawn, the right panel is only put away: a glance elsewhere must not end its terminals and pages.
  const accountKey = useAccountKey()
  const [drawnFor, setDrawnFor] = useState<number | null>(null)
  if (right !== null && drawnFor !== accountKey) setDrawnFor(accountKey)

  return (
    <div
      data-shell=""
      data-left={left ?? 'none'}
      data-right={right ?? 'none'}
      data-engine-state={engineState}
      data-covered={hidden ? '' : undefined}
      inert={hidden || inert}
      className={`water ${styles.window}`}
    >
      <Region name="ocean" fallback={null}>
        <OceanSlot covered={covered} />
      </Region>
      <Services />
      <div data-shell-body="" className={styles.body} inert={drawer !== null}>
        <Region name="banners" fallback={null}>
          <TopBanners />
        </Region>
        <PanelRow
          left={left === 'inline' ? hosts.left : null}
          right={right === 'inline' ? hosts.right : null}
          {...{ wide, rightHandle }}
          onRightHandle={setRightHandle}
        />
      </div>
      {drawer && (
        <Drawer
          key={drawer}
          side={drawer}
          host={hosts[drawer]}
          wide={drawer === 'right' && wide}
          onClose={closeDrawer}
        />
      )}
      <div hidden ref={hosts.left.parking} />
      <div hidden ref={hosts.right.parking} data-parked-panel="" />
      {left !== null &&
        createPortal(
          <Region name="sidebar">
            <SidebarSlot />
          </Region>,
          hosts.left.element,
        )}
      {drawnFor === accountKey &&
        createPortal(
          <RightPanelHandleContext value={right === 'inline' ? rightHandle : null}>
            <RightSide key={accountKey} />
          </RightPanelHandleContext>,
          hosts.right.element,
        )}
    </div>
  )
})

/** Where each side is. Of two that would be drawers, the one that was asked for last stays. */
function usePanels(covered: boolean) {
  const layout = useLayout()
  const { setLeft, setRight, rightOpen } = layout
  const about = useVuzezView(({ about }) => about)
  const { left, right } = panelModes(layout, about || (!covered && isFilled(RightPanelSlot)))

  const wasRightDrawer = useRef(false)
  useLayoutEffect(() => {
    if (left === 'overlay' && right === 'overlay') (wasRightDrawer.current ? setRight : setLeft)(false)
    wasRightDrawer.current = right === 'overlay'
  }, [left, right, setLeft, setRight])

  // The profile goes with the panel that it lies on; else it would cover the pane that is opened next.
  const isPutAway = !rightOpen && !layout.rightParked
  useEffect(() => {
    if (isPutAway) closeVuzezAbout()
  }, [isPutAway])

  const drawer = right === 'overlay' ? 'right' : left === 'overlay' ? 'left' : null
  const closeDrawer = useCallback(() => (drawer === 'right' ? setRight : setLeft)(false), [drawer, setLeft, setRight])
  return { left, right, drawer, closeDrawer } as const
}

/** What works for the whole window, outside of everything that can be covered. */
const Services = memo(function Services() {
  useIdleArchiver()
  useEffect(() => trackKeyboardInset(document.documentElement), [])
  const owner = useHost(({ state }) => `${state.account.person?.id} ${state.workspace}`)
  // biome-ignore lint/correctness/useExhaustiveDependencies: a command waits only for the folder and person that it was meant for
  useEffect(() => () => void takePendingShellCommand(), [owner])

  const parts = {
    floating: <FloatingBridgeSlot />,
    services: <ShellServices />,
    environments: <EnvironmentsSheetSlot />,
    'workspace-dialogs': <WorkspaceDialogsSlot />,
    'routine-dialogs': <RoutineDialogsSlot />,
  }
  return Object.entries(parts).map(([name, part]) => (
    <Region key={name} name={name} fallback={null}>
      {part}
    </Region>
  ))
})
