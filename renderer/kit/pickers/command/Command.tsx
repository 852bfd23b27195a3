/*
 * Draws a searchable command list in React on top of the `command` primitive. `Command` splits its
 * props into options and attributes, makes the handle and provides it to the parts beneath, which
 * read the shared state from it. Rows reach the list in two ways: written by the page as children,
 * or drawn from `items`, in which case a context marks them as data. When `items` are given and
 * the page places no list itself, a default one is added. `QueryCommand` is the same list for an
 * owner that does the searching.
 */
import { type ComponentPropsWithRef, createContext, type ReactNode, useContext, useId } from 'react'
import { publishControllerHandle } from '#renderer/kit/core/react/controllers.ts'
import { createParts, type PartElementProps } from '#renderer/kit/core/react/createParts.ts'
import type { RenderProp } from '#renderer/kit/core/react/elementProps.ts'
import {
  type PrimitiveHandle,
  PrimitiveProvider,
  useEnclosingPart,
  useRootHandle,
} from '#renderer/kit/core/react/handle.ts'
import { renderPart } from '#renderer/kit/core/react/renderPart.ts'
import { usePrimitive } from '#renderer/kit/core/react/usePrimitive.ts'
import type { Loose } from '#renderer/kit/core/types.ts'
import { useAnnounceMount } from '#renderer/kit/collection/childMount.tsx'
import type { CollectionItem } from '#renderer/kit/collection/items.ts'
import { DataItemList } from '#renderer/kit/pickers/DataItemList.tsx'
import { DefaultContent } from '#renderer/kit/pickers/DefaultContent.tsx'
import { splitRootProps } from '#renderer/kit/pickers/rootProps.ts'
import { command } from './commandDefinition.ts'
import type { CommandItemProps, CommandOptions } from './commandState.ts'

export const {
  Input: CommandInput,
  Group: CommandGroup,
  GroupLabel: CommandGroupLabel,
  Separator: CommandSeparator,
} = createParts(command, { input: 'input', group: 'div', 'group-label': 'div', separator: 'div' })

type StateChildren = ReactNode | ((state: Loose) => ReactNode)

// Rows -------------------------------------------------------------------------------------------------------------------

/** Whether a row is drawn from `items`. */
const DataContext = createContext(false)

type ItemPartProps = PartElementProps<'div', Omit<CommandItemProps, 'data' | 'group'>>

export function CommandItemPart(props: ItemPartProps): ReactNode {
  // What is named here belongs to the primitive, and only the rest reaches the element as
  // attributes.
  const { value, label, keywords, disabled, shortcut, page, index, onSelect, ...element } = props
  // Stands in for a missing `value`. Two rows with the same text still differ by it, and it stays
  // the same from one render to the next.
  const ownId = useId()
  const handle = useRootHandle(command)
  const group = useEnclosingPart(command, 'group')?.id
  const data = useContext(DataContext)
  // `group` comes from the enclosing group, if there is one. `data` tells the controller that the
  // shortcut of this row is bound through `items` already, so it isn't bound a second time.
  const own = { value: value ?? ownId, label, keywords, disabled, shortcut, page, index, onSelect, group, data }
  return renderPart(handle, 'item', own, element)
}

export interface CommandItemOwnProps extends Omit<ItemPartProps, 'onSelect' | 'onClick'> {
  onClick?(): void
}

/** A row that does something at once. It is never busy, whatever its work returns. */
export function CommandItem({ onClick, ...props }: CommandItemOwnProps): ReactNode {
  // `void` drops the result, so a returned promise never reaches the controller, which would mark
  // the row as pending. Work that should show as busy goes through `onSelect` of
  // `CommandItemPart`.
  return <CommandItemPart {...props} onSelect={() => void onClick?.()} />
}

// List -------------------------------------------------------------------------------------------------------------------

const parts = { Group: CommandGroup, GroupLabel: CommandGroupLabel, Separator: CommandSeparator }

function CommandItems({ items }: { items: readonly CollectionItem[] }): ReactNode {
  const { api } = useRootHandle(command)
  // `shortcuts` and the data context go together: the rows show their keys, while the controller
  // binds them from `items`.
  return (
    <DataContext value={true}>
      <DataItemList items={items} keyOf={api.internal.keyOf} shortcuts Item={CommandItemPart} {...parts} />
    </DataContext>
  )
}

interface CommandListProps extends Omit<ComponentPropsWithRef<'div'>, 'children'> {
  /** Without them: the `items` of the command. */
  children?: StateChildren
  render?: RenderProp
}

export function CommandList({ children, ...props }: CommandListProps): ReactNode {
  // A page may wrap the list in a component of its own, where its type can't be found among the
  // children of `Command`. Announcing the mount covers that case.
  useAnnounceMount()
  const handle = useRootHandle(command)
  const drawItems = ({ items }: { items: readonly CollectionItem[] }) => <CommandItems items={items} />
  // Children of the page win over `items`. With neither, the list is drawn without rows.
  const drawn = children ?? (handle.state.items && drawItems)
  return renderPart(handle, 'list', {}, { ...props, children: drawn })
}

interface CommandEmptyProps extends Omit<ComponentPropsWithRef<'div'>, 'children'> {
  /** A function is called whether the list is empty or not. */
  children?: StateChildren
}

/** What is said in place of rows. It stands beside the list: a list may hold nothing but rows. */
export function CommandEmpty({ children, ...props }: CommandEmptyProps): ReactNode {
  const whenEmpty = ({ empty }: { empty: boolean }) => empty && (children as ReactNode)
  return renderPart(command, 'empty', {}, { ...props, children: typeof children === 'function' ? children : whenEmpty })
}

// Root -------------------------------------------------------------------------------------------------------------------

export interface CommandProps
  extends CommandOptions,
    Omit<ComponentPropsWithRef<'div'>, keyof CommandOptions | 'children'> {
  children?: StateChildren
  render?: RenderProp
}

export function Command({ children, ...props }: CommandProps): ReactNode {
  // Options go to the primitive; what remains are attributes for the root element.
  const [options, elementProps] = splitRootProps(command, props)
  const handle = usePrimitive(command, options)
  publishControllerHandle(options.controller, handle)
  // A children function goes to the root as it is and gets no default list. Other children get one
  // only if `items` was given: `emptyItems` alone doesn't bring it.
  return (
    <PrimitiveProvider handle={handle}>
      <CommandRoot {...elementProps} handle={handle}>
        {typeof children === 'function' ? (
          children
        ) : (
          <DefaultContent wanted={options.items !== undefined} type={CommandList} content={<CommandList />}>
            {children}
          </DefaultContent>
        )}
      </CommandRoot>
    </PrimitiveProvider>
  )
}

/**
 * A component of its own, so that the root part is rendered beneath the provider and not beside
 * it.
 */
function CommandRoot({ handle, ...props }: { handle: PrimitiveHandle; children: StateChildren }): ReactNode {
  return renderPart(handle, 'root', {}, props)
}

/**
 * The omitted props are those that `QueryCommand` sets itself; `query` and its handler come back
 * as required ones.
 */
export interface QueryCommandProps
  extends Omit<CommandProps, 'query' | 'onQueryChange' | 'onValueChange' | 'filter' | 'autoHighlight'> {
  query: string
  onQueryChange(query: string): void
  /** Hears which row is highlighted. */
  onHighlightChange?(key: string | null): void
}

/** A command list whose owner searches: it gives the rows that are to be seen, and the first one is highlighted. */
export function QueryCommand({ onQueryChange, onHighlightChange, ...props }: QueryCommandProps): ReactNode {
  // The fixed props follow the spread and therefore win. The handlers pass on the first argument
  // alone, so the owner hears no details. Without `onHighlightChange` the prop stays undefined
  // instead of becoming a function that calls nothing.
  return (
    <Command
      {...props}
      filter={false}
      autoHighlight
      onQueryChange={(query) => onQueryChange(query)}
      onValueChange={onHighlightChange && ((key) => onHighlightChange(key))}
    />
  )
}
