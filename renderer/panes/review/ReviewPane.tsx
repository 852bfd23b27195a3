import type { ReactNode } from 'react'
import type { PaneProps } from '#renderer/panes/panel/pane.ts'
import { RestingPane } from '#renderer/panes/panel/RestingPane.tsx'
import { Review } from '#renderer/review/pane/Review.tsx'

/** What the agent has changed. Out of sight it asks nothing. */
export default function ReviewPane({ visible }: PaneProps): ReactNode {
  return (
    <RestingPane visible={visible}>
      <Review />
    </RestingPane>
  )
}
