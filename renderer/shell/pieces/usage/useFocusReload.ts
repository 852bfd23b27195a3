import { type DependencyList, useCallback, useEffect, useRef, useState } from 'react'
import { latest } from '#renderer/foundation/latest.ts'

export type FocusLoad<Value> = { kind: 'loading' } | { kind: 'failed' } | Value

/**
 * Loads when the view comes, when one of `inputs` is another, and whenever the person returns to the window. What was
 * loaded last stays until there is something newer.
 */
export function useFocusReload<Value>(loader: () => Promise<Value>, inputs: DependencyList) {
  const [load, setLoad] = useState<FocusLoad<Value>>({ kind: 'loading' })
  const [begin] = useState(latest)
  const newest = useRef(loader)
  useEffect(() => {
    newest.current = loader
  })

  const reload = useCallback(async () => {
    const isLatest = begin()
    const next = await newest.current().catch(() => ({ kind: 'failed' }) as const)
    if (isLatest()) setLoad(next)
  }, [begin])

  useEffect(() => void reload(), [reload, ...inputs])
  useEffect(() => {
    const hear = () => void reload()
    addEventListener('focus', hear)
    return () => {
      removeEventListener('focus', hear)
      begin()
    }
  }, [reload, begin])
  return { load, reload }
}
