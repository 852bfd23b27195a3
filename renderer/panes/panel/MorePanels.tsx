/*
 * Draws the menu for whatever has no tab of its own, from the panel view it is handed, and keeps
 * no state. Splitting entries act on the view directly, while details and the pinned app go back
 * through onChoose, where the header first takes the lead from the agent. Opening the menu also
 * sets off a look for simulators.
 */
import type { ReactNode } from 'react'
import { useHomeOwner } from '#renderer/composer/view/useTitle.ts'
import { isFilled } from '#renderer/foundation/slots.ts'
import { useApp, useHost, useRegistry } from '#renderer/foundation/state/contexts.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { IconButton } from '#renderer/kit/button/Buttons.tsx'
import { MoreIcon } from '#renderer/kit/icons/icons.ts'
import { Menu, MenuCheckboxItem, MenuDivider, MenuItem, Submenu } from '#renderer/kit/menu/Menu.tsx'
import { lookForSimulators } from '#renderer/panes/simulator/found.ts'
import { SideViewSlot } from '#renderer/shell/slots.ts'
import { openHomeAbout } from '#renderer/shell/stores/vuzezView.ts'
import { detailLabels, paneLabel } from './paneList.ts'
import type { Pane } from './pane.ts'
import type { PanelView } from './usePanelView.ts'

interface MorePanelsProps {
  view: PanelView
  /**
   * Gets the details and 'mcp-app'; splitting and unsplitting don't pass through here.
   */
  onChoose(pane: Pane): void
}

/** What has no tab, and how to see two panes at once. */
export function MorePanels({ view, onChoose }: MorePanelsProps): ReactNode {
  const { primary, companion, details, detail } = view
  const registry = useRegistry()
  // A hook can't be skipped, so it gets an empty id while no conversation is active. Where no
  // owner comes back, the last entry takes its name from the registry.
  const owner = useHomeOwner(useApp(({ activeId }) => activeId) ?? '')
  const simulators = useHost(({ api }) => api.simulators)
  // Without a primary pane there is nothing to stand beside, so nothing is offered. With
  // candidates files, terminal and review and terminal as primary, files and review remain. The
  // companion stays in the list, which is how it gets its check mark.
  const others = primary === null ? [] : view.candidates.filter((pane) => pane !== primary)
  // A split counts by itself, because the entry that ends it is drawn even if no other pane is
  // left to choose.
  const hasSplitting = others.length > 0 || view.isSplit
  const trigger = (
    <IconButton
      label={translate('pane.more')}
      icon={<MoreIcon />}
      aria-pressed={view.pressed === 'more'}
      data-pane-tab="more"
    />
  )
  // The look starts on opening, not on closing, and its result is dropped here, so the menu
  // doesn't wait for it.
  return (
    <Menu trigger={trigger} align="end" onOpenChange={(open) => open && void lookForSimulators(simulators)}>
      {others.length > 0 && (
        <Submenu label={translate('terminal.split_right')}>
          {others.map((pane) => (
            <MenuCheckboxItem
              key={pane}
              label={translate(paneLabel(pane))}
              checked={pane === companion}
              closeOnClick
              data-split-pane={pane}
              onCheckedChange={() => view.split(pane)}
            />
          ))}
        </Submenu>
      )}
      {view.isSplit && (
        <MenuItem label={translate('terminal.unsplit')} data-unsplit-pane="" onClick={() => view.split(null)} />
      )}
      {hasSplitting && details.length > 0 && <MenuDivider />}
      {details.map((pane) => (
        <MenuCheckboxItem
          key={pane}
          label={translate(detailLabels[pane])}
          checked={pane === detail}
          aria-current={pane === detail || undefined}
          closeOnClick
          data-more-pane={pane}
          onCheckedChange={() => onChoose(pane)}
        />
      ))}
      {view.app && (
        <>
          <MenuDivider />
          <MenuCheckboxItem
            label={view.app.binding.title}
            checked={detail === 'mcp-app'}
            aria-current={detail === 'mcp-app' || undefined}
            closeOnClick
            data-more-pane="mcp-app"
            onCheckedChange={() => onChoose('mcp-app')}
          />
        </>
      )}
      {isFilled(SideViewSlot) && (
        <>
          <MenuDivider />
          <MenuItem
            label={translate('vuzez.about', { name: owner?.name ?? registry.vuzezName() })}
            onClick={openHomeAbout}
          />
        </>
      )}
    </Menu>
  )
}
