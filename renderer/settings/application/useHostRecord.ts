import { useCallback, useEffect, useRef, useState } from 'react'
import { translateLive } from '#renderer/foundation/texts/useLocale.tsx'
import { useToastManager } from '#renderer/kit/toast/toastManager.ts'

interface HostRecord<Value> {
  get(): Promise<Value>
  set(value: Value): Promise<Value>
}

/**
 * A record that the host keeps and other windows change too. A change shows at once; then counts what the host says, which
 * is asked again when it couldn't save.
 */
export function useHostRecord<Value extends object>(host: HostRecord<Value>) {
  const toasts = useToastManager()
  const [value, setValue] = useState<Value | null>(null)
  const [isUnreadable, setUnreadable] = useState(false)
  const last = useRef<Promise<unknown>>(Promise.resolve())

  /** One after the other; only the last one's answer shows. */
  const inTurn = useCallback((ask: () => Promise<Value>) => {
    const own: Promise<void> = last.current.then(ask, ask).then((answer) => {
      if (last.current === own) setValue(answer)
    })
    last.current = own
    return own
  }, [])

  useEffect(() => {
    const read = () => void inTurn(() => host.get()).catch(() => setUnreadable(true))
    read()
    addEventListener('focus', read)
    return () => removeEventListener('focus', read)
  }, [host, inTurn])

  async function change(part: Partial<Value>) {
    setValue((old) => old && { ...old, ...part })
    try {
      // The rest may have changed in another window.
      await inTurn(async () => host.set({ ...(await host.get()), ...part }))
    } catch {
      toasts.add({ title: translateLive('settings.not_saved') })
      await inTurn(() => host.get()).catch(() => {})
    }
  }

  return { value, isUnreadable: isUnreadable && value === null, change }
}
