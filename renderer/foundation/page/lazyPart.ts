import { type ComponentType, createElement, type ReactNode, useEffect, useState } from 'react'

interface Source {
  /** Null until it is there. */
  part(): ComponentType<object> | null
  load(): Promise<void>
  Waiting: ComponentType | null
}

/**
 * A component that is fetched when it is needed; `Waiting` is drawn until it is there. A fetch that fails is a fault of the
 * region around it, as if the component had thrown; drawn again, it is fetched again. `load` fetches it ahead of time.
 */
export function lazyPart<Props extends object>(
  fetchPart: () => Promise<ComponentType<Props>>,
  Waiting: ComponentType | null = null,
) {
  let part: ComponentType<Props> | null = null
  let coming: Promise<void> | null = null

  const take = (fetched: ComponentType<Props>) => {
    part = fetched
  }
  const fail = (error: unknown) => {
    coming = null
    throw error
  }
  const load = () => (coming ??= fetchPart().then(take, fail))
  const source: Source = { part: () => part as ComponentType<object> | null, load, Waiting }
  const draw = (props: Props): ReactNode => createElement(Fetched, { source, props })
  return Object.assign(draw, { load })
}

function Fetched({ source, props }: { source: Source; props: object }): ReactNode {
  const [, setOutcome] = useState<object>()
  useEffect(() => {
    if (source.part()) return
    let isOver = false
    const end = (outcome: () => object) => {
      if (!isOver) setOutcome(outcome)
    }
    source.load().then(
      () => end(() => ({})),
      (error) =>
        end(() => {
          throw error
        }),
    )
    return () => {
      isOver = true
    }
  }, [source])
  const part = source.part()
  if (part) return createElement(part, props)
  return source.Waiting && createElement(source.Waiting)
}
