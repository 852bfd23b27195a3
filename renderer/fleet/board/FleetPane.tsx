import type { ReactNode } from 'react'
import type { PaneProps } from '#renderer/panes/panel/pane.ts'
import { RestingPane } from '#renderer/panes/panel/RestingPane.tsx'
import { SessionFleetBoard } from './SessionFleetBoard.tsx'

/** It asks nothing while the panel is put away. */
export const FleetPane = ({ visible }: PaneProps): ReactNode => (
  <RestingPane visible={visible}>
    <SessionFleetBoard />
  </RestingPane>
)
