import { type ComponentType, memo, type ReactNode } from 'react'
import type { Loose } from '#renderer/kit/core/types.ts'
import type { CollectionItem } from '#renderer/kit/collection/items.ts'

interface DataItemListProps {
  items: readonly CollectionItem[]
  keyOf(value: Loose): string
  /** Whether the rows of this component have keys of their own. */
  shortcuts?: boolean
  Item: ComponentType<Loose>
  Group: ComponentType<Loose>
  GroupLabel: ComponentType<Loose>
  Separator: ComponentType<Loose>
}

function DataItems({ items, ...parts }: DataItemListProps): ReactNode {
  const { keyOf, shortcuts, Item, Group, GroupLabel, Separator } = parts
  const labels = new Map<string, number>()

  /** Groups may share a label; React must still tell them apart. */
  const groupKey = (label: string | undefined, at: number) => {
    if (!label) return `group-${at}`
    const before = labels.get(label) ?? 0
    labels.set(label, before + 1)
    return before ? `group-${label}-${before}` : `group-${label}`
  }

  return items.map((item, at) => {
    if (typeof item === 'string') {
      return (
        <Item key={item} value={item}>
          {item}
        </Item>
      )
    }
    // biome-ignore lint/suspicious/noArrayIndexKey: a separator is nothing but its place
    if (item.type === 'separator') return <Separator key={`separator-${at}`} />
    if (item.type === 'group') {
      return (
        <Group key={groupKey(item.label, at)}>
          {item.label && <GroupLabel>{item.label}</GroupLabel>}
          <DataItemList items={item.items} {...parts} />
        </Group>
      )
    }
    const { value, label, disabled, keywords, shortcut } = item
    const extras = { ...(keywords && { keywords }), ...(shortcuts && { shortcut }) }
    return (
      <Item key={keyOf(value)} value={value} label={label} disabled={disabled} {...extras}>
        {label}
      </Item>
    )
  })
}

/** Rows given as data, drawn with a component's own parts. They rest while their list is drawn anew around them. */
export const DataItemList = memo(DataItems)
