import { useEffect, useState } from 'react'
import type { HostApi } from '#core/bridge/hostApi.ts'
import type { AppInfo } from '#core/records/application.ts'

/** Null until it has answered, and where nobody knows. */
export function useAppInfo(api: Pick<HostApi, 'appInfo'>): AppInfo | null {
  const [info, setInfo] = useState<AppInfo | null>(null)
  useEffect(() => {
    let isOver = false
    api.appInfo?.().then(
      (next) => isOver || setInfo(next),
      () => {},
    )
    return () => {
      isOver = true
    }
  }, [api])
  return info
}
