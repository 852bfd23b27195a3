/** The button that opens the usage panel: at the foot of the model picker, and over the page of models. */
import { type ReactNode, useEffect, useState } from 'react'
import { useStore } from 'zustand'
import { joinClasses } from '#renderer/foundation/page/joinClasses.ts'
import { useHost } from '#renderer/foundation/state/contexts.ts'
import { ownerOf } from '#renderer/foundation/state/polled/usePolledEngineResource.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { useLocale } from '#renderer/foundation/texts/useLocale.tsx'
import { Button } from '#renderer/kit/button/Buttons.tsx'
import { ChartIcon } from '#renderer/kit/icons/icons.ts'
import { PopoverContent, PopoverRoot, PopoverTrigger } from '#renderer/kit/popover/popoverParts.tsx'
import { classes } from '#renderer/kit/styled/classes.ts'
import { UsagePanel } from './UsagePanel.tsx'
import { createUsageStore, type Period } from './usage.ts'
import styles from './usage.module.css'

const usageStore = createUsageStore()

interface UsageTriggerProps {
  /** Without: "View usage". */
  triggerLabel?: string
  side?: 'top' | 'bottom'
}

export function UsageTrigger({ triggerLabel, side = 'top' }: UsageTriggerProps): ReactNode {
  useLocale()
  const api = useHost(({ api }) => api)
  const owner = useHost(({ state }) => ownerOf(state))
  const isReady = useHost(({ state }) => state.engine.state === 'ready')
  const [isOpen, setOpen] = useState(false)
  const [period, setPeriod] = useState<Period>('month')
  const key = usageStore.keyOf(owner, period)
  const { usage = null, isLoading = false } = useStore(usageStore.store, (all) => all.get(key)) ?? {}

  // Also while it is closed, so that it has something to show at once; and again when it opens, if that has grown old.
  // biome-ignore lint/correctness/useExhaustiveDependencies: opening is a reason to ask
  useEffect(() => {
    if (isReady) void usageStore.load(api, key, period)
  }, [api, key, period, isReady, isOpen])

  return (
    <PopoverRoot open={isOpen} onOpenChange={setOpen}>
      <PopoverTrigger
        render={
          <Button variant="ghost" data-size="compact" icon={<ChartIcon size={14} />} data-model-usage-trigger="">
            {triggerLabel ?? translate('usage.view')}
          </Button>
        }
      />
      <PopoverContent
        className={joinClasses(classes.overlay, classes.anchored, styles.panel)}
        {...{ side }}
        align="end"
        sideOffset={8}
        initialFocus="content"
        aria-busy={isLoading}
        data-usage-panel=""
      >
        <UsagePanel
          {...{ usage, period, isLoading }}
          onPeriod={setPeriod}
          onRefresh={() => void usageStore.load(api, key, period, true)}
        />
      </PopoverContent>
    </PopoverRoot>
  )
}
