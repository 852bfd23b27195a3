/** What the root of a menu or a list finds out about its children: whether they bring a popup, and what rows are called. */
import {
  createContext,
  isValidElement,
  type ReactElement,
  type ReactNode,
  useCallback,
  useContext,
  useLayoutEffect,
  useState,
} from 'react'
import type { Cleanup, Loose } from '#renderer/kit/core/types.ts'
import type { LabelProvider, LearnedLabel } from './selection.ts'

/** Not by `Children`, which throws at what only a component of the page understands. */
const elementsIn = (children: unknown): ReactElement<Loose>[] =>
  Array.isArray(children) ? children.flatMap(elementsIn) : isValidElement<Loose>(children) ? [children] : []

/** Sees only what is written out, not what a component of the page will render: for that there is the probe. */
export const hasChildOfType = (children: ReactNode, type: unknown): boolean =>
  elementsIn(children).some((child) => child.type === type || hasChildOfType(child.props.children, type))

type Register = (() => Cleanup) | null

const ChildMountContext = createContext<Register>(null)

export const ChildMountProvider = ChildMountContext.Provider

/** Whether some child has announced itself, and the function for `ChildMountProvider` by which they do. */
export function useChildMountProbe(enabled: boolean): [mounted: boolean, register: Register] {
  const [count, setCount] = useState(0)
  const register = useCallback(() => {
    setCount((before) => before + 1)
    return () => setCount((before) => before - 1)
  }, [])
  return [count > 0, enabled ? register : null]
}

/** Tells the nearest probe, before anything is painted. */
export function useAnnounceMount(): void {
  const register = useContext(ChildMountContext)
  useLayoutEffect(() => register?.(), [register])
}

// Labels -----------------------------------------------------------------------------------------------------------------

/** On components whose text is no part of a label. */
const notLabel = Symbol.for('ui-sdk.not-label')

function textOf(node: ReactNode, skip: ReadonlySet<unknown>): string {
  if (typeof node === 'string' || typeof node === 'number') return String(node)
  if (Array.isArray(node)) return node.map((each) => textOf(each, skip)).join('')
  if (!isValidElement(node)) return ''
  const { type, props }: ReactElement<Loose> = node
  // A fragment's is a symbol.
  const isMarked = Object(type) === type && notLabel in (type as object)
  return isMarked || skip.has(type) || 'aria-hidden' in props ? '' : textOf(props.children, skip)
}

interface LearningInternal {
  keyOf(value: Loose): string
  learnLabels(provide: LabelProvider): void
}

/** Names chosen values by the rows among the children, which may not be on the page before somebody opens the list. */
export function learnItemLabels(internal: LearningInternal, children: ReactNode, skip: ReadonlySet<unknown>): void {
  internal.learnLabels((wanted) => {
    const found: LearnedLabel[] = []
    const walk = (nodes: ReactNode) => {
      for (const { type, props } of elementsIn(nodes)) {
        const { value, label, children: inner } = props
        const isRow = typeof type !== 'string' && value !== undefined && wanted.has(internal.keyOf(value))
        if (!isRow) {
          walk(inner)
          continue
        }
        const text = typeof label === 'string' ? label : textOf(inner, skip).replace(/\s+/g, ' ').trim()
        if (text) found.push({ value, label: text })
      }
    }
    walk(children)
    return found
  })
}
