/*
 * Turns a list of item data into the menu's parts, one element for each entry. The component maps
 * renderItem over the list, and renderItem uses the component again for what a group or submenu
 * holds, so data may nest to any depth. Nothing is kept between renders.
 */
import type { ReactNode } from 'react'
import {
  MenuCheckboxItemPart,
  MenuGroup,
  MenuGroupLabel,
  MenuItemPart,
  MenuPopup,
  MenuRadioGroup,
  MenuRadioItem,
  MenuSeparator,
  MenuSubmenuRoot,
  MenuSubmenuTrigger,
} from './menuParts.tsx'
import type { MenuItemData } from './types.ts'

/** Items that the page has given as data. Who chooses one tells the menu's root. */
export const MenuItemsFromData = ({ items }: { items: readonly MenuItemData[] }): ReactNode => items.map(renderItem)

function renderItem(item: MenuItemData, at: number): ReactNode {
  // A bare string goes round once more as an object: 'Copy' becomes value 'Copy' and label 'Copy',
  // and with no type it ends in the default case.
  if (typeof item === 'string') return renderItem({ value: item, label: item }, at)
  switch (item.type) {
    case 'separator':
      // Keyed by its place, as a separator has no value to go by.
      return <MenuSeparator key={`separator-${at}`} />
    case 'group':
      return (
        <MenuGroup key={`group-${at}`}>
          {item.label && <MenuGroupLabel>{item.label}</MenuGroupLabel>}
          <MenuItemsFromData items={item.items} />
        </MenuGroup>
      )
    case 'checkbox': {
      // Without type, which is meant for the switch and not for the part.
      const { type, ...props } = item
      return (
        <MenuCheckboxItemPart key={item.value} {...props}>
          {item.label}
        </MenuCheckboxItemPart>
      )
    }
    case 'radio-group':
      return (
        <MenuRadioGroup key={item.name} name={item.name} value={item.value} defaultValue={item.defaultValue}>
          {item.label && <MenuGroupLabel>{item.label}</MenuGroupLabel>}
          {item.items.map((choice) => (
            <MenuRadioItem key={choice.value} {...choice}>
              {choice.label}
            </MenuRadioItem>
          ))}
        </MenuRadioGroup>
      )
    case 'submenu':
      return (
        <MenuSubmenuRoot key={`submenu-${at}`}>
          <MenuSubmenuTrigger disabled={item.disabled}>{item.label}</MenuSubmenuTrigger>
          <MenuPopup>
            <MenuItemsFromData items={item.items} />
          </MenuPopup>
        </MenuSubmenuRoot>
      )
    default: {
      const { type, ...props } = item
      return (
        <MenuItemPart key={item.value} {...props}>
          {item.label}
        </MenuItemPart>
      )
    }
  }
}
