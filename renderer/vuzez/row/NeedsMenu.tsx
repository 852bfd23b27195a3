import { type ReactElement, type ReactNode, useRef } from 'react'
import { Menu, MenuItem, type MenuProps, MenuSection } from '#renderer/kit/menu/Menu.tsx'

/** A conversation that waits for the person. */
export interface NeedItem {
  id: string
  label: string
  /** What it needs. */
  detail: string
}

interface NeedsMenuProps extends Pick<MenuProps, 'isOn' | 'side'> {
  /** The button that opens it. */
  trigger: ReactElement
  tooltip: ReactNode
  label: string
  items: readonly NeedItem[]
  onChoose(id: string): void
}

/** All that wait, to choose from. Whoever goes to one of them doesn't come back to the button. */
export function NeedsMenu({ label, items, onChoose, ...menu }: NeedsMenuProps) {
  const isChosen = useRef(false)
  function choose(id: string) {
    isChosen.current = true
    onChoose(id)
  }
  return (
    <Menu
      {...menu}
      presentation="auto"
      tooltipSide="right"
      tooltipIsHeard={false}
      onOpenChange={(open) => {
        if (open) isChosen.current = false
      }}
      finalFocus={() => (isChosen.current ? 'none' : 'trigger')}
    >
      <MenuSection label={label}>
        {items.map(({ id, label, detail }) => (
          <MenuItem key={id} label={label} detail={detail} onClick={() => choose(id)} data-vuzez-need={id} />
        ))}
      </MenuSection>
    </Menu>
  )
}
