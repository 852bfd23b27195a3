import { Activity, type ReactNode, useEffect, useState } from 'react'

/**
 * What is in here keeps its state while nobody sees it, and does nothing: its effects end, its polls and clocks with them.
 * It goes to rest a moment late: until then a panel that is put away can tell how far it was scrolled.
 */
export function RestingPane({ visible, children }: { visible: boolean; children: ReactNode }): ReactNode {
  const [wasVisible, setWasVisible] = useState(visible)
  useEffect(() => setWasVisible(visible), [visible])
  return <Activity mode={visible || wasVisible ? 'visible' : 'hidden'}>{children}</Activity>
}
