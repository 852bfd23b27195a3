/** Attributes that reach an element without a render. */
import type { Attributes, DirectAttributes, LiveAttributes, PartRecord, PartView } from '#renderer/kit/core/types.ts'
import { subscribePart } from './attach.ts'
import { computePartAttributes, isPageOverridable, liveAttributesOf } from './attributes.ts'
import { writeAttributes } from './writeAttributes.ts'

/** For values that change with every move of a pointer: they are never rendered at all. */
export function liveAttrs<S extends object, A extends object>(
  read: (state: S, view: PartView<A>) => Attributes,
): LiveAttributes<S, A> {
  return {
    read,
    attach(part, el) {
      const owner = `live:${part.id}`
      const write = () => writeAttributes(el, liveAttributesOf(part), owner)
      write()
      const stop = subscribePart(part, write)
      return () => {
        stop()
        writeAttributes(el, {}, owner)
      }
    },
  }
}

/**
 * For rendered attributes whose change alone isn't worth a render: the highlight that wanders through a long list. The
 * first values come from the render.
 */
export function directAttrs(names: readonly string[]): DirectAttributes {
  const written = new WeakMap<HTMLElement, Map<string, string>>()

  function attach(part: PartRecord, el: HTMLElement) {
    let before = computePartAttributes(part)
    const known = written.get(el)
    if (known) {
      for (const [name, value] of known) {
        if ((before[name] ?? null) === null && el.getAttribute(name) === value) el.removeAttribute(name)
      }
      written.delete(el)
    }
    return subscribePart(part, () => {
      const now = computePartAttributes(part)
      for (const name of names) {
        const [old, value, present] = [before[name] ?? null, now[name] ?? null, el.getAttribute(name)]
        if (value === null) {
          if (old !== null && present === old) el.removeAttribute(name)
        } else if (present !== value) {
          const isPages = isPageOverridable(name) && present !== null && present !== old
          if (isPages) continue
          el.setAttribute(name, value)
          let mine = written.get(el)
          if (!mine) written.set(el, (mine = new Map()))
          mine.set(name, value)
        }
      }
      before = now
    })
  }

  return { names, attach }
}
