/** The parts of one instance, by slot and key. A part that nobody leases any more is forgotten a moment later. */
import type { Cleanup, Loose, PartRecord, PrimitiveStore, SlotDefinition, SlotTable } from '#renderer/kit/core/types.ts'
import { type NamedPart, PageIds } from './pageIds.ts'

interface Owner {
  readonly id: string
  readonly name: string
  readonly store: PrimitiveStore
  /** Reading it wakes the instance. */
  readonly api: Loose
  readonly sleeps: boolean
}

type Props = Record<string, Loose>

const noProps: Props = {}

export class Part implements NamedPart {
  readonly slot: string
  readonly key: string
  readonly owner: PartRegistry
  props: Props = noProps
  el: HTMLElement | null = null
  /** One for each attachment: what belongs to an earlier one can tell. */
  binding: object | null = null
  own: string | null = null
  renderedId: string | null = null
  leases = 0
  /** Whether the registry still has it under its key. */
  kept = false
  ref: ((el: HTMLElement | null) => void) | null = null
  handlers: Record<string, (event: Event) => void> | null = null
  /** What the React binding keeps with the part. */
  bound: object | null = null
  private propsListeners: Set<() => void> | null = null

  constructor(owner: PartRegistry, slot: string, key: string) {
    this.owner = owner
    this.slot = slot
    this.key = key
  }

  get id() {
    return this.owner.instance.id
  }

  get store() {
    return this.owner.instance.store
  }

  get api() {
    return this.owner.instance.api
  }

  get definition(): SlotDefinition {
    const { slots, instance } = this.owner
    const found = slots[this.slot]
    if (!found) throw new Error(`The ${instance.name} has no slot "${this.slot}".`)
    return found
  }

  setProps(props: Props) {
    if (props === this.props) return
    this.props = props
    if (this.propsListeners) for (const listener of [...this.propsListeners]) listener()
  }

  onProps(listener: () => void): Cleanup {
    const listeners = (this.propsListeners ??= new Set())
    listeners.add(listener)
    return () => void listeners.delete(listener)
  }
}

/** What tells a part from the others of its slot: its `id`, else its `value`. Empty is a key like any other. */
export function partKey({ id, value }: Props): string {
  return id !== undefined && id !== null ? String(id) : value !== undefined && value !== null ? String(value) : ''
}

export class PartRegistry {
  readonly instance: Owner
  slots: SlotTable
  readonly parts = new Map<string, Part>()
  private waiting: Set<() => void> | null = null
  /** Made for the first part that has an id. */
  ids: PageIds | null = null

  constructor(instance: Owner, slots: SlotTable) {
    this.instance = instance
    this.slots = slots
  }

  part(slot: string, props: Props = noProps, transient = false): Part {
    const key = partKey(props)
    const place = `${slot}:${key}`
    const known = this.parts.get(place)
    if (known && transient) return known
    const part = known ?? new Part(this, slot, key)
    if (!known) {
      this.parts.set(place, part)
      part.kept = true
      if (transient) queuePartRelease(part)
    }
    part.setProps(props)
    return part
  }

  /** Takes a forgotten part back, unless another one has its place. */
  keep(part: Part) {
    const place = `${part.slot}:${part.key}`
    if (part.kept || this.parts.has(place)) return
    this.parts.set(place, part)
    part.kept = true
  }

  /** So that the parts stand in the order in which their elements came. */
  moveToEnd(part: Part) {
    this.drop(part)
    this.keep(part)
  }

  drop(part: Part) {
    if (part.kept) this.parts.delete(`${part.slot}:${part.key}`)
    part.kept = false
  }

  *ofSlot(slot: string): Generator<Part> {
    for (const part of this.parts.values()) if (part.slot === slot) yield part
  }

  element(slot: string, key?: string): HTMLElement | null {
    if (key !== undefined) {
      const el = this.parts.get(`${slot}:${key}`)?.el
      return el?.isConnected ? el : null
    }
    for (const { el } of this.ofSlot(slot)) if (el?.isConnected) return el
    return null
  }

  /** Runs a binding now, or when the instance wakes. What it returns ends it; a waiting one is dropped. */
  whenAwake(bind: () => Cleanup | void): Cleanup | void {
    if (!this.instance.sleeps) return bind()
    let cleanup: Cleanup | void
    const run = () => {
      cleanup = bind()
    }
    const waiting = (this.waiting ??= new Set())
    waiting.add(run)
    return () => {
      waiting.delete(run)
      cleanup?.()
    }
  }

  runWaiting() {
    const { waiting } = this
    this.waiting = null
    for (const run of waiting ?? []) {
      waiting?.delete(run)
      run()
    }
  }

  pageIds(): PageIds {
    return (this.ids ??= new PageIds(this.instance.store))
  }
}

export const setPartProps = (part: PartRecord, props: Props): void => (part as Part).setProps(props)

/** Hears of new props, also of those that change no attribute. */
export const onPartProps = (part: PartRecord, listener: () => void): Cleanup => (part as Part).onProps(listener)

/** Keeps a part for as long as somebody needs it. */
export function leasePart(record: PartRecord): Cleanup {
  const part = record as Part
  const { owner } = part
  owner.keep(part)
  part.leases++
  let held = true
  return () => {
    if (!held) return
    held = false
    if (--part.leases === 0) queuePartRelease(part)
  }
}

export const isPartLeased = (part: PartRecord) => (part as Part).leases > 0

let released: Part[] | null = null

/** A part released and leased again in one task never left. */
export function queuePartRelease(part: Part): void {
  if (released) {
    released.push(part)
    return
  }
  released = [part]
  queueMicrotask(() => {
    const batch = released ?? []
    released = null
    for (const each of batch) {
      if (each.leases > 0) continue
      each.owner.drop(each)
      each.owner.ids?.forget(each)
    }
  })
}
