/** Where the navigation leads. */
import { isCustomizePageAvailable, isPlaceAvailable, useInterfaceLayout } from '#renderer/foundation/page/host.ts'
import { isFilled } from '#renderer/foundation/slots.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import type { Icon } from '#renderer/kit/icons/icon.tsx'
import {
  ArtifactsIcon,
  CustomizeIcon,
  EnvironmentsIcon,
  PluginsIcon,
  ProjectsIcon,
  PullRequestIcon,
  RoutinesIcon,
  WorkIcon,
} from '#renderer/kit/icons/icons.ts'
import type { TextKey } from '#renderer/locales/en/index.ts'
import { CustomizeSlot, PlacesSlot, RoutinesSlot } from '#renderer/shell/slots.ts'
import { closeCustomize, openCustomize } from '#renderer/shell/stores/customize.ts'
import { openPlace, usePlaceOverlay } from '#renderer/shell/stores/place.ts'
import { openRoutines, useRoutinesOverlay } from '#renderer/shell/stores/routines.ts'
import { SIDEBAR_ITEMS, type SidebarItemId } from './shownItems.ts'

/**
 * A place as the sidebar draws it: already translated, and with an opening that also tells the
 * sidebar that the person is leaving it.
 */
export interface SidebarItem {
  id: SidebarItemId
  label: string
  icon: Icon
  open(): void
  current: boolean
}

/**
 * The fixed part of a place. It holds the key of the label and not the text, which is looked up
 * when the items are made.
 */
interface Destination {
  label: TextKey
  icon: Icon
  /** The slot that shows it. */
  view: object
  open(): void
}

/**
 * For the places that share one slot and differ only by kind. The label follows from the kind, so
 * "pulls" needs the text "pulls.title".
 */
function place(kind: Exclude<SidebarItemId, 'plugins' | 'routines' | 'customize'>, icon: Icon): Destination {
  return { label: `${kind}.title`, icon, view: PlacesSlot, open: () => openPlace({ kind }) }
}

/**
 * Customize is closed first, because while it is open its rail stands where the sidebar would be.
 */
function showRoutines() {
  closeCustomize()
  openRoutines('routines')
}

/**
 * The type asks for an entry for every id, so a new one can't be forgotten here. The order on
 * screen doesn't come from this table but from the list of ids.
 */
const destinations: Record<SidebarItemId, Destination> = {
  projects: place('projects', ProjectsIcon),
  plugins: { label: 'customize.plugins', icon: PluginsIcon, view: CustomizeSlot, open: () => openCustomize('plugins') },
  routines: { label: 'nav.routines', icon: RoutinesIcon, view: RoutinesSlot, open: showRoutines },
  customize: { label: 'nav.customize', icon: CustomizeIcon, view: CustomizeSlot, open: () => openCustomize() },
  pulls: place('pulls', PullRequestIcon),
  artifacts: place('artifacts', ArtifactsIcon),
  environments: place('environments', EnvironmentsIcon),
  work: place('work', WorkIcon),
}

/** All that this window can open, in their order. */
export function useAvailableItems(onNavigate: () => void): SidebarItem[] {
  const layout = useInterfaceLayout()
  // A single open project marks the row of projects, as it has none of its own. With no place
  // open, this matches no id.
  const openPlaceId = usePlaceOverlay(({ place }) => (place?.kind === 'project' ? 'projects' : place?.kind))
  const areRoutinesOpen = useRoutinesOverlay(({ open }) => open)
  // The slot must be filled. Places share one slot, so that alone says too little about them, and
  // the layout is asked for each: in the "knowledge" layout pulls is left out.
  const isAvailable = (id: SidebarItemId) => {
    const { view } = destinations[id]
    // Plugins opens one page of customize, so that page must be available besides the slot.
    if (id === 'plugins' && !isCustomizePageAvailable('plugins')) return false
    return isFilled(view) && (view !== PlacesSlot || isPlaceAvailable(id, layout))
  }

  return SIDEBAR_ITEMS.filter(isAvailable).map((id) => ({
    id,
    label: translate(destinations[id].label),
    icon: destinations[id].icon,
    current: id === 'routines' ? areRoutinesOpen : id === openPlaceId,
    // The sidebar hears of it first, so a drawer is closed before the place opens.
    open() {
      onNavigate()
      destinations[id].open()
    },
  }))
}
