/*
 * Loads a project's inventory and keeps it for the page. The folder and the project's latest
 * conversation decide what is asked, so it is asked again when either changes. Each run takes a
 * turn from begin, and its answer is kept only while that turn is the latest.
 */
import { useEffect, useState } from 'react'
import { latest } from '#renderer/foundation/latest.ts'
import { useApp } from '#renderer/foundation/state/contexts.ts'
import { useThreadSummaries } from '#renderer/foundation/state/summaries/summaries.ts'
import { useSettingsWindow } from '#renderer/settings/window/context.ts'
import type { SettingsProject } from '#renderer/settings/window/projects.ts'
import { type CustomizationInventory, latestProjectThread, loadProjectCustomizations } from './inventory.ts'

export interface Measured {
  /** What was there before stays until there is something new. */
  inventory: CustomizationInventory | null
  /**
   * True until the first result, even an empty one; later loads don't raise it again.
   */
  isLoading: boolean
}

export function useInventory(project: SettingsProject): Measured {
  const { api, ready } = useSettingsWindow()
  const conversations = useApp(({ conversations }) => conversations)
  const { rows } = useThreadSummaries(api, ready, conversations.map(({ id }) => id).join())
  const fallbackThreadId = latestProjectThread(project, rows)
  const [measured, setMeasured] = useState<Measured>({ inventory: null, isLoading: true })
  // React calls latest once and keeps the function it returns, so begin stays the same through all
  // renders.
  const [begin] = useState(latest)
  const { folder } = project

  useEffect(() => {
    const isLatest = begin()
    if (!ready || !folder) return setMeasured({ inventory: null, isLoading: false })
    void loadProjectCustomizations(api, { workspace: folder, fallbackThreadId }).then((inventory) => {
      if (isLatest()) setMeasured({ inventory, isLoading: false })
    })
    // Taking another turn makes the running load outdated, so its answer is dropped after a change
    // or an unmount.
    return () => void begin()
  }, [api, ready, folder, fallbackThreadId, begin])
  return measured
}
