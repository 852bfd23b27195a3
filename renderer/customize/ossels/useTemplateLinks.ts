import { useEffect, useEffectEvent } from 'react'
import { listen } from '#renderer/kit/core/page/dom.ts'

/** Where the host puts a link that was clicked outside, before or while this page is there. */
const waiting = globalThis as { __pendingVuzezTemplate?: unknown }

export function useTemplateLinks(onLink: (link: string) => void): void {
  const take = useEffectEvent(() => {
    const token = waiting.__pendingVuzezTemplate
    delete waiting.__pendingVuzezTemplate
    if (typeof token !== 'string' || token === '') return
    onLink(token.includes('vuzez-template=') ? token : `#vuzez-template=${token}`)
  })
  useEffect(() => {
    take()
    return listen(window, 'ridavuz:vuzez-template', () => take())
  }, [])
}
