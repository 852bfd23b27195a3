/*
 * Turns a primitive's slots and a table of tags into React components. What the slots ask for is
 * read once, when the components are made: it goes into the primitive's shared context record and
 * into one plan for each part. When a root renders, it splits its props into options and the rest,
 * gets a handle, and either draws the root slot or only provides the handle. A part below it finds
 * the root through the same context, completes its props from fresh ids, enclosing parts and its
 * key, and passes them to `renderPart`.
 */
import {
  type ComponentPropsWithRef,
  createElement,
  type CSSProperties,
  type ElementType,
  type FC,
  type ReactNode,
  useContext,
  useId,
} from 'react'
import type { Loose, Primitive, PropKind, PropsOfKinds, SlotTable } from '#renderer/kit/core/types.ts'
import type { ElementProps, RenderProp } from './elementProps.ts'
import { type PrimitiveHandle, PrimitiveProvider, primitiveContextOf } from './handle.ts'
import { renderPart } from './renderPart.ts'
import { usePrimitive } from './usePrimitive.ts'

// Types ----------------------------------------------------------------------------------------------------------------

type PascalCase<Name extends string> = Name extends `${infer First}-${infer Rest}`
  ? `${Capitalize<First>}${PascalCase<Rest>}`
  : Capitalize<Name>

/** Class, style and children may depend on the state of the part. */
interface OfState {
  className?: string | ((state: Loose) => string | undefined)
  style?: CSSProperties | ((state: Loose) => CSSProperties | undefined)
  children?: ReactNode | ((state: Loose) => ReactNode)
  render?: RenderProp
}

type PropsOfSlot<Slot> = Slot extends { props?: infer Kinds }
  ? NonNullable<Kinds> extends Record<string, PropKind>
    ? PropsOfKinds<NonNullable<Kinds>>
    : object
  : object

/**
 * A slot's own props replace those of the same name on the tag, so a slot may give `value` another
 * type than the element does.
 */
export type PartElementProps<Tag extends ElementType, Own = object> = Own &
  OfState &
  Omit<ComponentPropsWithRef<Tag>, keyof Own | keyof OfState>

/**
 * A tag type that is no element type, such as the undefined of an optional entry, gives no usable
 * component.
 */
type PartComponent<Tag, Own> = Tag extends ElementType ? FC<PartElementProps<Tag, Own>> : never

type Parts<O extends object, Slots extends SlotTable, Tags extends object> = {
  Root: Tags extends { root: infer Tag }
    ? PartComponent<Tag, O & PropsOfSlot<Slots['root']>>
    : FC<O & { children?: ReactNode }>
} & {
  [Slot in Exclude<keyof Tags, 'root'> & string as PascalCase<Slot>]: PartComponent<
    Tags[Slot],
    PropsOfSlot<Slots[Slot]>
  >
}

// Components -----------------------------------------------------------------------------------------------------------

export const toPascalCase = (name: string) => name.replace(/(?:^|-)(.)/g, (_, letter: string) => letter.toUpperCase())

type PropTable = Record<string, PropKind>

/**
 * Looks only at the table's own keys, so that a prop named like a method of every object stays
 * with the rest. The props passed in are not changed.
 */
function splitProps(props: ElementProps, own: object): [own: ElementProps, rest: ElementProps] {
  const split: [ElementProps, ElementProps] = [{}, {}]
  for (const name in props) split[Object.hasOwn(own, name) ? 0 : 1][name] = props[name]
  return split
}

/**
 * The components of a primitive: `Root`, and one for each slot with the element that it usually is. With a `root` slot,
 * `Root` renders that part; else it renders nothing of its own.
 */
export function createParts<
  O extends object,
  S extends object,
  A extends object,
  T extends SlotTable,
  const Tags extends {
    [Slot in keyof T]?: ElementType
  },
>(primitive: Primitive<O, S, A, T>, tags: Tags): Parts<O, T, Tags> {
  // Both sets belong to the primitive's context record and are filled here, before any of these
  // components can render.
  const { providing, keyed } = primitiveContextOf(primitive)
  for (const [slot, { props = {} }] of Object.entries(primitive.slots)) {
    for (const kind of Object.values(props as PropTable)) {
      if (kind === 'key') keyed.add(slot)
      // A prop taken from "item.value" marks the slot `item` as one that provides.
      if (typeof kind === 'object') providing.add(kind.from.split('.')[0]!)
    }
  }
  const { root, ...others } = tags as Record<string, ElementType>
  const name = toPascalCase(primitive.name)
  // Binding makes a new function for each primitive, which it needs because `named` writes the
  // display name onto the function itself.
  const parts: Record<string, FC<ElementProps>> = { Root: named(name, useRootComponent.bind(null, primitive, root)) }
  for (const slot in others) {
    const displayName = name + toPascalCase(slot)
    const plan = planOf(primitive, slot, others[slot]!)
    // Chosen once for each component, so that the same hooks run on every render.
    const component = plan.ids.length ? usePartWithId : usePartComponent
    parts[toPascalCase(slot)] = named(displayName, (props) => component(plan, props))
  }
  return parts as never
}

const named = (displayName: string, component: FC<ElementProps>) => Object.assign(component, { displayName })

function useRootComponent(primitive: Primitive, tag: ElementType | undefined, props: ElementProps): ReactNode {
  // Props that are not options belong to the element. Without a root element only the children
  // among them are used.
  const [options, rest] = splitProps(props, primitive.options)
  const handle = usePrimitive(primitive, options)
  // A primitive either always has a root element or never.
  return tag ? renderRoot(handle, tag, rest) : createElement(PrimitiveProvider, { handle }, rest.children)
}

function renderRoot(handle: PrimitiveHandle, tag: ElementType, props: ElementProps): ReactNode {
  const [partProps, elementProps] = splitProps(props, handle.primitive.slots.root?.props ?? {})
  return renderPart(handle, 'root', partProps, elementProps, tag)
}

/** What the props of a slot ask for, read once. */
interface PartPlan {
  primitive: Primitive
  slot: string
  tag: ElementType
  kinds: PropTable
  ids: string[]
  key: string | undefined
  /**
   * Props that fall back to a prop of an enclosing part: `from` is its slot, `prop` the name
   * there.
   */
  inherited: { name: string; from: string; prop: string; required?: boolean }[]
}

function planOf(primitive: Primitive, slot: string, tag: ElementType): PartPlan {
  const kinds: PropTable = primitive.slots[slot]?.props ?? {}
  return {
    primitive,
    slot,
    tag,
    kinds,
    ids: Object.keys(kinds).filter((name) => kinds[name] === 'id'),
    key: Object.keys(kinds).find((name) => kinds[name] === 'key'),
    inherited: Object.entries(kinds).flatMap(([name, kind]) => {
      if (typeof kind !== 'object') return []
      // On a prop named `value`, "item.id" reads `id` of the enclosing `item`, while plain "item"
      // reads the prop of the same name, `value`.
      const [from = '', prop = name] = kind.from.split('.')
      return [{ name, from, prop, required: kind.required }]
    }),
  }
}

/** A fresh id costs as much as a state, and few parts need one. */
function usePartWithId(plan: PartPlan, props: ElementProps): ReactNode {
  return usePartComponent(plan, props, useId())
}

function usePartComponent(
  { primitive, slot, tag, kinds, ids, key, inherited }: PartPlan,
  props: ElementProps,
  freshId?: string,
): ReactNode {
  const root = useContext(primitiveContextOf(primitive).context)
  const [partProps, elementProps] = splitProps(props, kinds)
  // An id is needed on both sides: as a prop of the part and as an attribute of the element. The
  // split alone would put it on one of them.
  if (props.id !== undefined) {
    partProps.id = props.id
    elementProps.id = props.id
  }
  // One fresh id serves all id props: from "r" the first gets "r", the second "r1", the third
  // "r2". Ids that were passed in stay. Without id props the loop does nothing, so the missing
  // `freshId` does no harm.
  for (const [at, name] of ids.entries()) partProps[name] ??= at ? `${freshId}${at}` : freshId
  for (const { name, from, prop, required } of inherited) {
    // Only undefined inherits; a null that was passed in counts as an answer.
    if (partProps[name] !== undefined) continue
    const enclosing = root?.around[from]
    if (!enclosing && required) {
      // For a primitive `tabs` whose slot `item-label` needs `item`, the message names
      // <TabsItemLabel> and <TabsItem>.
      const [part, needed] = [slot, from].map((of) => toPascalCase(primitive.name) + toPascalCase(of))
      throw new Error(`<${part}> must be used inside <${needed}>.`)
    }
    partProps[name] = enclosing?.[prop]
  }
  // Comes last, so that an id already given, by the page or from above, wins over the one derived
  // from the key. Outside a root there is nothing to ask, and the id stays as it is.
  if (key && root) partProps.id ??= root.handle.api.internal.keyOf(partProps[key])
  return renderPart(primitive, slot, partProps, elementProps, tag)
}
