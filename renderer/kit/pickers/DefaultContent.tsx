import type { ReactNode } from 'react'
import { ChildMountProvider, hasChildOfType, useChildMountProbe } from '#renderer/kit/collection/childMount.tsx'

interface DefaultContentProps {
  /** Rows were given as data. */
  wanted: boolean
  /** The component that makes it unnecessary, anywhere among the children. */
  type: unknown
  content: ReactNode
  children: ReactNode
}

/** Rows given as data are shown also where the page has written nothing to show them in. */
export function DefaultContent({ wanted, type, content, children }: DefaultContentProps): ReactNode {
  const isOpen = wanted && !hasChildOfType(children, type)
  const [mounted, register] = useChildMountProbe(isOpen)
  return (
    <>
      <ChildMountProvider value={register}>{children}</ChildMountProvider>
      <ChildMountProvider value={null}>{isOpen && !mounted && content}</ChildMountProvider>
    </>
  )
}
