/** Names and describes a control that knows nothing of fields: a plain `input` that the page has put inside. */
import { controlIdOf } from '#renderer/kit/collection/labels.ts'
import { writeAttributes } from '#renderer/kit/core/parts/writeAttributes.ts'
import type { Cleanup, PrimitiveStore } from '#renderer/kit/core/types.ts'
import { findControl } from './controls.ts'
import { controlAttrs, type FieldState } from './state.ts'

/**
 * What the field hands over to be bound: `id` is the stem for a missing control id, and `adopt` is
 * called again each time the id of the control changes.
 */
interface Field {
  id: string
  store: PrimitiveStore<FieldState>
  /** A control of the kit has joined by itself. */
  isTaken(): boolean
  adopt(control: HTMLElement): void
}

const idsOf = (el: Element) => el.getAttribute('aria-describedby')?.split(/\s+/).filter(Boolean) ?? []

/** The native control can be named by the form that it is in. */
const takesName = (el: Element): el is HTMLInputElement => el.matches('input, select, textarea')

export function bindPlainControl(root: HTMLElement, { id, store, isTaken, adopt }: Field): Cleanup {
  let control: HTMLElement | null = null
  let stopWatching: Cleanup | undefined
  // Ids that the last write added to `aria-describedby`, without those that the page lists too.
  // With `hint` from the page and `f-description` from the field, this holds only `f-description`,
  // so the next write still knows `hint` as the page's own.
  let described: ReadonlySet<string> = new Set()
  let ownsDisabled = false
  let writtenName = ''

  function write() {
    if (!control) return
    const state = store.get()
    const own = idsOf(control).filter((each) => !described.has(each))
    const attrs = controlAttrs(state, id, { id: control.id, describedBy: own.join(' ') })
    described = new Set(attrs['aria-describedby']?.split(' ').filter((each) => !own.includes(each)))
    // What the page has disabled itself stays so when the field is enabled again.
    ownsDisabled = attrs.disabled === '' && (ownsDisabled || !control.hasAttribute('disabled'))
    // This also holds while the field is disabled but the control already was: the attribute then
    // counts as the page's until a write finds the control without it.
    if (!ownsDisabled) attrs.disabled = null
    writeAttributes(control, attrs, id)
    writeName(control, state.name ?? '')
  }

  function writeName(el: HTMLElement, name: string) {
    const present = el.getAttribute('name') ?? ''
    // A name is written only where there is none or over the one written last, so a name that the
    // page gave wins over the field's.
    if (!takesName(el) || (present && present !== writtenName) || present === name) return
    writtenName = name
    if (name) el.setAttribute('name', name)
    else el.removeAttribute('name')
  }

  function release() {
    // Watching ends first, so that handing back the page's own ids below isn't heard as a change
    // and answered with another `write`.
    stopWatching?.()
    if (control) {
      const own = idsOf(control).filter((each) => !described.has(each))
      writeAttributes(control, own.length ? { 'aria-describedby': own.join(' ') } : {}, id)
    }
    control = null
    described = new Set()
    ownsDisabled = false
  }

  function follow(el: HTMLElement) {
    control = el
    el.id ||= controlIdOf(id)
    adopt(el)
    let known = el.id
    const observer = new MutationObserver(() => {
      // The page may rename the control later, and what points to it by id has to learn the new
      // one before the attributes are written.
      if (el.id !== known) adopt(el)
      known = el.id
      write()
    })
    observer.observe(el, { attributeFilter: ['id', 'aria-describedby'] })
    stopWatching = () => observer.disconnect()
  }

  function update() {
    const found = isTaken() ? null : (findControl(root) ?? null)
    // Once a control of the kit has joined, `found` is null and the plain control is let go.
    if (found !== control) {
      release()
      if (found) follow(found)
    }
    write()
  }

  let bound = true
  // The first look waits for the running code to end; `bound` stops it if the cleanup came sooner.
  queueMicrotask(() => bound && update())
  const observer = new MutationObserver(update)
  observer.observe(root, { subtree: true, childList: true })
  const stop = store.subscribe(update)
  return () => {
    bound = false
    stop()
    observer.disconnect()
    // Last, when neither the store nor the observer can call `update` and follow a control anew.
    release()
  }
}
