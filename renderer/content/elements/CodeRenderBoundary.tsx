import { type ReactNode, Suspense } from 'react'
import { RenderErrorBoundary } from '#renderer/kit/errors/RenderErrorBoundary.tsx'

export interface CodeRenderBoundaryProps {
  code: string
  fallback: ReactNode
  children: ReactNode
}

/** Around a picture that is made of code. The fallback shows while it loads, and when it fails, until the code is another. */
export const CodeRenderBoundary = ({ code, fallback, children }: CodeRenderBoundaryProps): ReactNode => (
  <RenderErrorBoundary name="diagram" resetKey={code} fallback={fallback}>
    <Suspense fallback={fallback}>{children}</Suspense>
  </RenderErrorBoundary>
)
