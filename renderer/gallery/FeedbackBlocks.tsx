/** How the program says what is going on, and what went wrong. */
import { type ReactNode, useState } from 'react'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { Button } from '#renderer/kit/button/Buttons.tsx'
import { RenderErrorBoundary } from '#renderer/kit/errors/RenderErrorBoundary.tsx'
import { CountTicker } from '#renderer/kit/layout/pieces/CountTicker.tsx'
import { Notice } from '#renderer/kit/layout/pieces/Notice.tsx'
import { Skeleton } from '#renderer/kit/layout/pieces/Skeleton.tsx'
import { ProgressBar } from '#renderer/kit/slider/Meter.tsx'
import { useToastManager } from '#renderer/kit/toast/toastManager.ts'
import { Block, Row } from './pieces.tsx'
import { doNothing } from './samples.ts'

/**
 * `as const` keeps the tones as exact words instead of plain strings. A tone is also the React key
 * and the text of its button, so it may appear once.
 */
const toastTitles = [
  ['success', 'Pull request opened'],
  ['attention', 'A session needs you'],
  ['error', 'The branch was not pushed'],
] as const

/**
 * A component of its own, because the hook has to be called while rendering, and the list of
 * buttons can be returned as it is. Each press adds another toast.
 */
function Toasts() {
  const toasts = useToastManager()
  return toastTitles.map(([tone, title]) => (
    <Button key={tone} onClick={() => toasts.add({ title, data: { tone } })}>
      {tone}
    </Button>
  ))
}

/**
 * Shows a number that changes beside one that doesn't: the first ticker goes from 4 to 5 on the
 * first press, the second stays at 120.
 */
function Counter() {
  const [count, setCount] = useState(4)
  return (
    <>
      <Button onClick={() => setCount(count + 1)}>Count on</Button>
      <CountTicker value={count} />
      <CountTicker value={120} />
    </>
  )
}

/** Trying again draws it anew, and so mends it. */
function Fragile() {
  const [isBroken, setBroken] = useState(false)
  // Thrown while rendering and not in the click handler, since an error boundary catches the
  // former but not the latter. A fresh mount begins with `isBroken` false again.
  if (isBroken) throw new Error('Broken on purpose, in the gallery')
  return (
    <Row>
      <Button onClick={() => setBroken(true)}>Break this block</Button>
    </Row>
  )
}

/**
 * The boundary is around `Fragile` alone, so breaking it leaves the other blocks standing. The
 * second bar has no value, for work whose extent isn't known. Skeletons get a delay of 0 to be
 * there at once, and the notices have `announce` off, as they are samples and not news.
 */
export const FeedbackBlocks = (): ReactNode => (
  <>
    <Block name="ProgressBar">
      <ProgressBar label="Indexing 1,284 files" value={62} valueText="62%" />
      <ProgressBar label="Connecting" />
      <ProgressBar label="Upload stopped" value={38} blocked />
    </Block>
    <Block name="Skeleton">
      <Row>
        <Skeleton shape="circle" width={28} height={28} delay={0} />
        <Skeleton width={120} height={28} delay={0} />
      </Row>
      <Skeleton shape="text" lines={3} delay={0} />
    </Block>
    <Block name="Toast" caption="Toast · tones">
      <Row>
        <Toasts />
      </Row>
    </Block>
    <Block name="CountTicker">
      <Row>
        <Counter />
      </Row>
    </Block>
    <Block name="RenderErrorBoundary">
      <RenderErrorBoundary name="gallery" compact>
        <Fragile />
      </RenderErrorBoundary>
    </Block>
    <Block name="Notice" wide>
      <Notice announce={false} onDismiss={doNothing}>
        Only the first 300 lines are shown.
      </Notice>
      <Notice announce={false} tone="warning" action={{ label: translate('action.try_again'), onPress: doNothing }}>
        You are offline. Your draft is kept.
      </Notice>
      <Notice announce={false} tone="error" title="The folder could not be read">
        {translate('gallery.sample.error')}
      </Notice>
    </Block>
  </>
)
