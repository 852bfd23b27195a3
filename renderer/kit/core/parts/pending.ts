import { translate } from '#renderer/foundation/texts/texts.ts'
import { announce } from '#renderer/kit/core/page/announce.ts'
import { afterTask } from '#renderer/kit/core/page/timing.ts'
import type { Cleanup, PrimitiveContext } from '#renderer/kit/core/types.ts'

/** Tells a screen reader when a component has been busy for a second: until then the result speaks for itself. */
export function announceWhilePending(
  ctx: PrimitiveContext<{ pendingAnnouncement?: string }>,
  isPending: () => boolean,
): void {
  let cancel: Cleanup | undefined
  const check = () => {
    const pending = isPending()
    if (pending === Boolean(cancel)) return
    cancel?.()
    cancel = pending ? afterTask(speak, 1000) : undefined
  }
  const speak = () => {
    if (isPending()) announce(ctx.options().pendingAnnouncement ?? translate('ui.loading'))
  }
  const stop = ctx.store.subscribe(check)
  ctx.onDestroy(() => {
    stop()
    cancel?.()
  })
}
