import { useCallback, useEffect, useState } from 'react'
import { latest } from '#renderer/foundation/latest.ts'
import { translateLive } from '#renderer/foundation/texts/useLocale.tsx'
import { useToastManager } from '#renderer/kit/toast/toastManager.ts'

interface HostRecord<Value> {
  get(): Promise<Value>
  set(value: Value): Promise<Value>
}

/**
 * A record that the host keeps, changed as a whole. A change shows at once; then counts what the host says, which is asked
 * again when it couldn't save.
 */
export function useHostRecord<Value>(host: HostRecord<Value>) {
  const toasts = useToastManager()
  const [value, setValue] = useState<Value | null>(null)
  const [isUnreadable, setUnreadable] = useState(false)
  const [begin] = useState(latest)

  const read = useCallback(async () => {
    const isLatest = begin()
    const answer = await host.get()
    if (isLatest()) setValue(answer)
  }, [host, begin])

  useEffect(() => {
    read().catch(() => setUnreadable(true))
    return () => void begin()
  }, [read, begin])

  async function change(next: Value) {
    const isLatest = begin()
    setValue(next)
    try {
      const answer = await host.set(next)
      if (isLatest()) setValue(answer)
    } catch {
      toasts.add({ title: translateLive('settings.not_saved') })
      if (isLatest()) await read().catch(() => {})
    }
  }

  return { value, isUnreadable: isUnreadable && value === null, change }
}
