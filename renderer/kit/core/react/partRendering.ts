/**
 * One part on the screen: what it last rendered from, and whether a change concerns it. A part renders again for a state
 * key that it has read, when it comes or goes, and when its attributes change.
 */
import { flushSync } from 'react-dom'
import { partSelection, subscribePart } from '#renderer/kit/core/parts/attach.ts'
import { computePartAttributes, isPartPresent, partState } from '#renderer/kit/core/parts/attributes.ts'
import type { Instance } from '#renderer/kit/core/parts/instance.ts'
import type { Part } from '#renderer/kit/core/parts/registry.ts'
import { deepEqual, sameValue } from '#renderer/kit/core/state/equality.ts'
import { storeRenderVersion } from '#renderer/kit/core/state/store.ts'
import type { Attributes, Cleanup, Loose, PrimitiveInstance } from '#renderer/kit/core/types.ts'
import { type PrimitiveHandle, type RootContext, withHandleView } from './handle.ts'

type Props = Record<string, Loose>

/** What one render of a part was made from. */
export interface PartDraft {
  handle: PrimitiveHandle
  part: Part
  props: Props
  shown: Record<string, Props> | undefined
  from: object
  version: number
  present: boolean
  attrs: Attributes
  snapshot: Props
  /** The keys of the snapshot that were read; null for none. */
  read: Set<string> | null
}

const nothing: Props = {}

/** The page's own id for the element, which other parts may refer to. */
export function notePageId(part: Part, id: unknown): void {
  if (typeof id === 'string' && part.definition.attrs) part.owner.pageIds().note(part, id)
}

export function draftPart(
  handle: PrimitiveHandle,
  slot: string,
  props: Props,
  shown?: Record<string, Props>,
  pageId?: unknown,
): PartDraft {
  const part = handle.instance.part(slot, props, true) as Part
  notePageId(part, pageId)
  return withHandleView(
    handle,
    (from) => {
      const present = isPartPresent(part, props, from)
      return {
        handle,
        part,
        props,
        shown,
        from,
        version: storeRenderVersion(part.store),
        present,
        attrs: present ? computePartAttributes(part, props, from) : {},
        snapshot: part.definition.state ? (partState(part, props, from) as Props) : nothing,
        read: null,
      }
    },
    shown,
  )
}

/** The state of the part, which remembers what is read of it. */
export const readerOf = (draft: PartDraft): Props =>
  draft.snapshot === nothing
    ? nothing
    : new Proxy(draft.snapshot, {
        get(state, key: string) {
          draft.read ??= new Set()
          draft.read.add(key)
          return state[key]
        },
      })

const renderings = new WeakMap<object, Set<PartRendering>>()
const withNewProps = new Set<PrimitiveInstance>()

export class PartRendering {
  renderAgain: (() => void) | null = null
  private draft: PartDraft | null = null
  private selection = ''
  private provided: { base: RootContext; props: Props; value: RootContext } | null = null
  private unsubscribe: Cleanup | undefined

  /** What the parts inside see of this one. The same for as long as its props are. */
  provide(base: RootContext, slot: string, props: Props, keyed: boolean): RootContext {
    const known = this.provided
    if (known?.base === base && !differ(known.props, props, false)) return known.value
    const value = {
      handle: base.handle,
      around: { ...base.around, [slot]: keyed ? { ...props, value: props.id } : props },
      shown: { ...base.shown, [slot]: props },
    }
    this.provided = { base, props, value }
    return value
  }

  /** The draft is on the page. */
  commit(draft: PartDraft) {
    const { handle, part, props } = draft
    this.draft = draft
    if (handle.preview && handle.shownPreviews.at(-1) !== handle.preview) handle.shownPreviews.push(handle.preview)
    const propsChanged = part.props !== props && differ(part.props, props)
    part.setProps(props)
    const instance = handle.instance as Instance
    if (!instance.el?.isConnected) instance.el = part.el ?? instance.el
    const selection = partSelection(part, props)
    if (this.unsubscribe && selection !== this.selection) this.subscribe(selection)
    this.selection = selection
    this.check(true)
    if (propsChanged) checkSoon(handle.instance)
  }

  /** To be called after the first commit, and again for each new part. */
  mount({ owner: { instance } }: Part): Cleanup {
    let all = renderings.get(instance)
    if (!all) renderings.set(instance, (all = new Set()))
    all.add(this)
    this.subscribe(this.selection)
    return () => {
      all.delete(this)
      this.unsubscribe?.()
      this.unsubscribe = undefined
    }
  }

  private subscribe(selection: string) {
    const { part, props } = this.draft!
    const before = this.unsubscribe
    this.selection = selection
    this.unsubscribe = subscribePart(part, () => this.check(false), props)
    before?.()
  }

  check(force: boolean, propsChanged = false) {
    const draft = this.draft!
    withHandleView(
      draft.handle,
      (state) => {
        const version = storeRenderVersion(draft.part.store)
        if (state === draft.from && version === draft.version && !propsChanged) return
        if (this.isOutdated(draft, state, version, force, propsChanged)) this.renderAgain?.()
      },
      draft.shown,
    )
  }

  private isOutdated(draft: PartDraft, state: object, version: number, force: boolean, propsChanged: boolean): boolean {
    const { part, props, snapshot, read } = draft
    if (read) {
      const now = partState(part, props, state) as Props
      for (const key of read) if (!deepEqual(now[key], snapshot[key])) return true
    }
    const present = isPartPresent(part, props, state)
    if (present !== draft.present) return true
    if (version === draft.version && !propsChanged) return false
    draft.version = version
    draft.from = state
    if (!present) return false
    const direct = force ? undefined : part.definition.direct?.names
    return attributesDiffer(computePartAttributes(part, props, state), draft.attrs, direct)
  }
}

/** Something that other parts may have read has changed without the store. */
export function checkAllParts(instance: PrimitiveInstance): void {
  for (const rendering of [...(renderings.get(instance) ?? [])]) rendering.check(true, true)
}

/** The props of one part can change another's attributes. One look at all parts serves all changes of a commit. */
function checkSoon(instance: PrimitiveInstance) {
  if (!withNewProps.size) {
    queueMicrotask(() => {
      const instances = [...withNewProps]
      withNewProps.clear()
      // Before anything is painted.
      flushSync(() => {
        for (const each of instances) checkAllParts(each)
      })
    })
  }
  withNewProps.add(instance)
}

/** Handlers are often made anew on each render; that alone is no change. */
function differ(a: Props, b: Props, exceptHandlers = true): boolean {
  const changed = (key: string) =>
    !sameValue(a[key], b[key]) && !(exceptHandlers && typeof a[key] === 'function' && typeof b[key] === 'function')
  for (const key in a) if (changed(key)) return true
  for (const key in b) if (!(key in a) && changed(key)) return true
  return false
}

function attributesDiffer(a: Attributes, b: Attributes, except?: readonly string[]): boolean {
  const changed = (name: string) => (a[name] ?? null) !== (b[name] ?? null) && !except?.includes(name)
  for (const name in a) if (changed(name)) return true
  for (const name in b) if (!(name in a) && changed(name)) return true
  return false
}
